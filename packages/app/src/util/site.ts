/** The maker's web site. One setting of the build, `VITE_SITE_URL`; without it nothing links there. */
const SITE_URL: string = import.meta.env["VITE_SITE_URL"] ?? "";

/** A line of the maker's own in the update dialog: the build's setting `VITE_MAKER_NOTICE`; empty for none. */
export const MAKER_NOTICE: string = import.meta.env["VITE_MAKER_NOTICE"] ?? "© Orvane";

const pageOf = (path: string): string => (SITE_URL ? new URL(path, SITE_URL).href : "");

export const TRIAL_PAGE_URL = pageOf("/trial/apply");
export const PRICING_PAGE_URL = pageOf("/pricing");
export const LOGIN_DEPLOYMENT_DOCS_URL = pageOf("/docs/login-deploy");
