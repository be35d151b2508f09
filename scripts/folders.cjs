// Low to high: a folder imports only from folders before it, and names only their styles.
const PAGES = `util i18n thread/models state ui runtime session thread composer markdown activity workflow connection
  knowledge cloud prompts transcript context-panel account navigation weather home shell`.split(/\s+/);
const HOST = `util diagnostics engine ipc windows menus files open-with notifications browser knowledge
  doc-projects cloud-remote update main`.split(/\s+/);

module.exports = { PAGES, HOST };
