import {
  Bot,
  Brain,
  FileText,
  Globe,
  MessageCircleQuestionMark,
  Pencil,
  Search,
  Shapes,
  SquareTerminal,
} from "lucide-react";
import type { ReactElement } from "react";
import { memoryToolAction } from "../../thread/models/memoryLabels";
import {
  COMMAND_TOOLS,
  EDIT_TOOL_NAMES,
  isBrowserTool,
  normalizeToolName,
  READ_TOOLS,
  SEARCH_TOOLS,
  SSH_TOOLS,
  SUBAGENT_TOOL_NAMES,
  WEB_TOOLS,
} from "../../thread/models/toolFamilies";

/** The sign of a tool in the gutter. */
export function toolIcon(name: string): ReactElement {
  const tool = normalizeToolName(name);
  if (memoryToolAction(tool)) return <Brain className="i" />;
  if (isBrowserTool(tool) || WEB_TOOLS.has(tool)) return <Globe className="i" />;
  if (READ_TOOLS.has(tool)) return <FileText className="i" />;
  if (SEARCH_TOOLS.has(tool)) return <Search className="i" />;
  if (COMMAND_TOOLS.has(tool) || SSH_TOOLS.has(tool) || tool === "bash_output") return <SquareTerminal className="i" />;
  if (tool === "apply_patch") return <PatchActivityIcon className="i" />;
  if (EDIT_TOOL_NAMES.has(tool)) return <Pencil className="i" />;
  if (tool === "question") return <MessageCircleQuestionMark className="i" />;
  return SUBAGENT_TOOL_NAMES.has(tool) ? <Bot className="i" /> : <Shapes className="i" />;
}

export function PatchActivityIcon({ className }: { readonly className?: string | undefined }) {
  return (
    <svg
      className={className}
      // Icons from the set are drawn on a larger grid, so the same width looks thinner there.
      style={{ strokeWidth: 1.25 }}
      width="16"
      height="16"
      viewBox="0 0 16 16"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.65"
      strokeLinecap="round"
      strokeLinejoin="round"
      data-testid="patch-activity-icon"
      aria-hidden="true"
    >
      <path d="M3.25 1.75h5.5l3 3v6.75A1.75 1.75 0 0 1 10 13.25H5A1.75 1.75 0 0 1 3.25 11.5z" />
      <path d="M8.75 1.75v3h3" />
      <path d="M7.5 5.75v1M7.5 8v1M7.5 10.25v1" />
      <path d="M11.25 10.5v3M9.75 12h3" />
    </svg>
  );
}
