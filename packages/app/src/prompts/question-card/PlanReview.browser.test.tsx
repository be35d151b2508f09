import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { page } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { parsePlanMarkdown } from "../../thread/models/planQuestion";
import { PlanReviewCard } from "./PlanReview";

const LINE = "const reading = 1; ".repeat(30);

test.each([
  ["code in the summary", `\`\`\`\n${LINE}\n\`\`\`\n\n- [ ] Measure`],
  ["code in a step", `- [~] Measure\n  \`\`\`\n  ${LINE}\n  \`\`\``],
  ["a word without an end", `- [ ] ${"reading".repeat(60)}`],
])("a plan with %s keeps all of it in its card", async (_name, detail) => {
  const host = document.body.appendChild(document.createElement("div"));
  host.style.width = "600px";
  const root = createRoot(host);
  onTestFinished(() => {
    root.unmount();
    host.remove();
  });
  const plan = {
    ...parsePlanMarkdown(detail),
    partID: "prt_1",
    detail,
    protocol: "legacy",
    primaryLabel: "Yes",
    secondaryLabel: "No",
  } as const;
  root.render(<PlanReviewCard plan={plan} busy={false} error="" selectedLabel={undefined} onReply={() => {}} />);
  await expect.element(page.getByText(/const reading|readingreading/).first()).toBeInTheDocument();
  expect(host.querySelector(".plan-review-card")?.scrollWidth).toBeLessThanOrEqual(600);
});
