// Test files take turns in one page origin: none may find what the one before has stored, such as the language.
localStorage.clear();
sessionStorage.clear();
