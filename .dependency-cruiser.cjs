const { HOST, PAGES } = require("./scripts/folders.cjs");

const PACKAGES = { protocol: [], shell: [], engine: ["protocol"], app: ["protocol"], desktop: ["protocol", "shell"] };

const page = (f) => `^packages/app/src/${f === "thread" ? "thread/(?!models/)" : `${f}/`}`;
const host = (f) => `^packages/desktop/src/${f}/`;
const forbid = (name, from, to) => ({ name, severity: "error", from: { path: from }, to });
const down = (order, at) =>
  order.slice(0, -1).map((f, i) => forbid(`${f} imports upwards`, at(f), { path: order.slice(i + 1).map(at) }));

module.exports = {
  forbidden: [
    forbid("circle", "", { circular: true }),
    forbid("barrel", "", { path: "^packages/.*/index\\.tsx?$" }),
    ...down(PAGES, page),
    ...down(HOST, host),
    ...Object.entries(PACKAGES).map(([p, may]) =>
      forbid(`${p} imports another package`, `^packages/${p}/src/`, {
        path: "^(packages|e2e|bench)/",
        pathNot: `^packages/(${[p, ...may].join("|")})/`,
      }),
    ),
    forbid("platform in shared code", "^packages/(app|protocol)/src/|^packages/desktop/src/bridge/", {
      dependencyTypes: ["core"],
    }),
    forbid("bridge imports the host", "^packages/desktop/src/bridge/", { path: "^packages/desktop/src/(?!bridge/)" }),
    forbid("React in a model", `${page("util")}|${page("thread/models")}`, { path: "node_modules/react" }),
    forbid("React before the start or in a worker", "/shell/boot/|\\.worker\\.ts$", {
      path: "node_modules/react",
      reachable: true,
    }),
  ],
  options: {
    tsPreCompilationDeps: true,
    tsConfig: { fileName: "tsconfig.json" },
    enhancedResolveOptions: { exportsFields: ["exports"], conditionNames: ["import", "default"] },
    doNotFollow: { path: "node_modules" },
    exclude: { path: "\\.test\\.tsx?$" },
  },
};
