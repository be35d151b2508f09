// Test files take turns in one page origin: none may find what an earlier one has stored, such as the language.
localStorage.clear();
sessionStorage.clear();
