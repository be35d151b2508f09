// Test files take turns in one page origin: none may find what an earlier one has stored, such as the language. The
// databases too: from there a page with an empty storage takes back the last drafts and queued prompts.
localStorage.clear();
sessionStorage.clear();
for (const { name } of await indexedDB.databases()) if (name) indexedDB.deleteDatabase(name);

export {};
