import { devNull } from "node:os";
import { pathToFileURL } from "node:url";
import react from "@vitejs/plugin-react";
import { playwright } from "@vitest/browser-playwright";
import type { Plugin } from "vite";
import { defineConfig } from "vitest/config";
import { findBrowser } from "./packages/shell/src/chromium/find.mjs";
import "./scripts/listings.mjs";

// These limits only end a test that hangs, so they are wide enough for a busy machine. Speed is measured in `bench/`.
const PATIENCE = { testTimeout: 180_000, hookTimeout: 180_000, expect: { poll: { timeout: 60_000 } } };

/** The git settings of whoever runs the tests don't count: a fresh machine has none. */
const env = { GIT_CONFIG_GLOBAL: devNull, GIT_CONFIG_SYSTEM: devNull };

/** Vitest looks for a module to mock beside the URL of the test, which isn't its path in a folder such as "my work". */
const mocksInAnyFolder = {
  name: "mocks-in-any-folder",
  enforce: "pre",
  resolveId(id, importer) {
    const folder = import.meta.dirname;
    const { pathname } = pathToFileURL(folder);
    const [, test] = (pathname !== folder && importer?.split(pathname)) || [];
    return test ? this.resolve(id, folder + decodeURI(test)) : undefined;
  },
} satisfies Plugin;

// Three kinds of test: logic in Node.js, views in a real browser, and the whole built application.
export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          environment: "node",
          env,
          include: ["packages/*/{src,test,scripts}/**/*.test.{ts,tsx}"],
          exclude: ["**/*.browser.test.*", "**/node_modules/**"],
          ...PATIENCE,
        },
      },
      {
        plugins: [react(), mocksInAnyFolder],
        // Found during a run, they would reload the page in the middle of a test.
        optimizeDeps: {
          include: [
            "react",
            "react-dom",
            "react-dom/client",
            "react/jsx-dev-runtime",
            "lucide-react",
            "axe-core",
            "diff",
            "marked",
            "dompurify",
            "katex",
            "fflate",
            "numfmt",
            "docx-preview",
            "@aiden0z/pptx-renderer",
            "echarts/core",
            "lexical",
            "@lexical/plain-text",
            "@lexical/history",
          ],
        },
        test: {
          name: "browser",
          include: ["packages/app/{src,gallery}/**/*.browser.test.{ts,tsx}"],
          setupFiles: ["packages/app/test/browserSetup.ts"],
          ...PATIENCE,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findBrowser() ?? "chromium" } }),
            instances: [{ browser: "chromium" }],
          },
        },
      },
      {
        test: {
          name: "e2e",
          environment: "node",
          env,
          include: ["e2e/**/*.test.ts"],
          // Each test starts the application, several of them side by side.
          testTimeout: 600_000,
          hookTimeout: 300_000,
          expect: { poll: { timeout: 120_000 } },
        },
      },
    ],
  },
});
