/** What commands of the agent, the user's terminals and git's hooks never see. */
const PRIVATE_VARIABLES = [
  "ORVANE_SERVER_PASSWORD",
  "ORVANE_BROWSER_MCP",
  "ORVANE_OSTREL_UPDATE_TOKEN",
  "ORVANE_STANDIN_TEST",
  "ORVANE_RUNTIME_DEFAULTS",
  // Git sets these for its commands. Started by one, this program would work on that command's repository everywhere.
  "GIT_DIR",
  "GIT_WORK_TREE",
  "GIT_COMMON_DIR",
  "GIT_INDEX_FILE",
  "GIT_OBJECT_DIRECTORY",
];

/** The environment for the user's commands: without this program's secrets and runtime settings. */
export function commandEnvironment(): NodeJS.ProcessEnv {
  const environment = { ...process.env };
  const defaults = (process.env.ORVANE_RUNTIME_DEFAULTS ?? "").split(",").map((name) => name.trim());
  for (const name of [...PRIVATE_VARIABLES, ...defaults]) delete environment[name];
  return environment;
}
