import { LimitedMap } from "@ostrel/protocol/collections";
import type { FileContent } from "@ostrel/protocol/engine";
import { ExternalLink, ImageOff } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { ActivityContentRow } from "../../../activity/rows/ActivityRows";
import type { MessageKey } from "../../../i18n/catalogue";
import { translate } from "../../../i18n/translate";
import { useRuntime } from "../../../runtime/provider/hooks";
import { resolveFileReferenceInWorkspace } from "../../../thread/models/references";
import { DocumentFileIcon } from "../../../ui/DocumentFileIcon";
import { ImageLightbox } from "../../../ui/ImageLightbox";
import { isInlineImageMime, MAX_IMAGE_PREVIEW_BASE64_CHARS, plainMimeType } from "../../../util/fileKinds";
import { pathBaseName, workspaceRelativePath } from "../../../util/paths";
import type { HtmlArtifact, ImageArtifact, TurnArtifact } from "../../timeline/turnProjections";
import "./artifacts.css";

const REASONS = {
  "outside-workspace": "toolImage.outsideWorkspace",
  "too-large": "toolImage.tooLarge",
  "unsupported-type": "toolImage.unsupported",
  "load-failed": "toolImage.loadFailed",
} as const satisfies Record<string, MessageKey>;

type UnavailableReason = keyof typeof REASONS;
type LoadedImage = { readonly url: string } | { readonly reason: UnavailableReason };

const TOOL_IMAGE_CACHE_LIMIT = 24;
const loadedImages = new LimitedMap<string, string>(TOOL_IMAGE_CACHE_LIMIT);

export interface MessageArtifactsProps {
  readonly artifacts: readonly TurnArtifact[];
  readonly directory: string;
  readonly onWorkspacePreview?: ((path: string) => void) | undefined;
}

/** Pictures and pages that a turn has made. */
export function MessageArtifacts({ artifacts, directory, onWorkspacePreview }: MessageArtifactsProps) {
  if (artifacts.length === 0) return null;
  return (
    <div className="message-artifacts" data-testid="message-artifacts">
      {artifacts.map((artifact) =>
        artifact.kind === "image" ? (
          <div key={artifact.key} className="message-artifact" data-source-part-id={artifact.sourcePartID}>
            <ToolImage artifact={artifact} directory={directory} />
          </div>
        ) : (
          <HtmlArtifactCard
            key={artifact.key}
            artifact={artifact}
            directory={directory}
            onWorkspacePreview={onWorkspacePreview}
          />
        ),
      )}
    </div>
  );
}

/** The pictures that the steps of a turn have looked at, as one more row among them. */
export function TurnImageArtifacts(props: {
  readonly artifacts: readonly ImageArtifact[];
  readonly directory: string;
  readonly sourceMessageIDs: readonly string[];
  readonly className?: string;
}) {
  const { artifacts, directory, sourceMessageIDs, className } = props;
  if (artifacts.length === 0) return null;
  return (
    <ActivityContentRow
      status="completed"
      headerMode="delegated"
      className={["turn-activity-image-artifacts", className].filter(Boolean).join(" ")}
      testId="turn-activity-image-artifacts"
      data-source-message-id={sourceMessageIDs[0]}
      data-source-message-ids={sourceMessageIDs.join(" ")}
    >
      <MessageArtifacts artifacts={artifacts} directory={directory} />
    </ActivityContentRow>
  );
}

function ToolImage({ artifact, directory }: { readonly artifact: ImageArtifact; readonly directory: string }) {
  const { image, sourcePartID } = artifact;
  if (image.kind === "direct") return <LoadedToolImage url={image.url} name={image.name} />;
  const path = workspaceRelativePath(directory, image.path);
  if (path === undefined) return <ToolImageUnavailable reason="outside-workspace" path={image.path} />;
  // The key holds the call: the file may have changed between two calls that read it.
  const cacheKey = [directory, path, sourcePartID].join("\0");
  return <WorkspaceImage key={cacheKey} cacheKey={cacheKey} path={path} mime={image.mime} directory={directory} />;
}

/** Reads the file when it first comes into view. */
function WorkspaceImage(props: {
  readonly cacheKey: string;
  readonly path: string;
  readonly mime: string;
  readonly directory: string;
}) {
  const { cacheKey, path, mime, directory } = props;
  const { api } = useRuntime();
  const placeRef = useRef<HTMLDivElement>(null);
  const [loaded, setLoaded] = useState<LoadedImage | undefined>(() => {
    const url = loadedImages.get(cacheKey);
    return url === undefined ? undefined : { url };
  });
  const isLoaded = loaded !== undefined;

  useEffect(() => {
    const place = placeRef.current;
    if (isLoaded || !place) return;
    let isWanted = true;
    const load = async () => {
      const image = await api.fileContent(directory, path).then(
        (content) => readImage(content, mime),
        (): LoadedImage => ({ reason: "load-failed" }),
      );
      if ("url" in image) loadedImages.set(cacheKey, image.url);
      if (isWanted) setLoaded(image);
    };
    const sights = new IntersectionObserver((entries) => {
      if (!entries.some((entry) => entry.isIntersecting)) return;
      sights.disconnect();
      void load();
    });
    sights.observe(place);
    return () => {
      isWanted = false;
      sights.disconnect();
    };
  }, [api, directory, path, mime, cacheKey, isLoaded]);

  if (!loaded) {
    return (
      <div ref={placeRef} className="tool-image" data-testid="tool-image" aria-busy="true">
        <span className="tool-image-place" />
      </div>
    );
  }
  if ("reason" in loaded) return <ToolImageUnavailable reason={loaded.reason} path={path} />;
  return <LoadedToolImage url={loaded.url} name={path} />;
}

function readImage({ content, encoding, mimeType }: FileContent, fallbackMime: string): LoadedImage {
  const mime = plainMimeType(mimeType ?? fallbackMime);
  if (encoding !== "base64" || typeof content !== "string") return { reason: "load-failed" };
  if (content.length > MAX_IMAGE_PREVIEW_BASE64_CHARS) return { reason: "too-large" };
  return isInlineImageMime(mime) ? { url: `data:${mime};base64,${content}` } : { reason: "unsupported-type" };
}

function LoadedToolImage({ url, name }: { readonly url: string; readonly name: string }) {
  const [isOpen, setOpen] = useState(false);
  const [isBroken, setBroken] = useState(false);
  if (isBroken) return <ToolImageUnavailable reason="load-failed" path={name} />;
  return (
    <div className="tool-image" data-testid="tool-image">
      <button
        type="button"
        className="tool-image-btn"
        title={translate("message.imagePreviewOpen")}
        onClick={() => setOpen(true)}
      >
        <img
          src={url}
          loading="lazy"
          alt={name || translate("message.imagePreviewFallback")}
          onError={() => setBroken(true)}
        />
      </button>
      {isOpen && <ImageLightbox src={url} name={name} onClose={() => setOpen(false)} />}
    </div>
  );
}

function ToolImageUnavailable({ reason, path = "" }: { readonly reason: UnavailableReason; readonly path?: string }) {
  const name = path.slice(path.lastIndexOf("/") + 1);
  return (
    <div
      className="tool-image tool-image-unavailable"
      data-testid="tool-image"
      data-state="unavailable"
      data-reason={reason}
      title={path}
    >
      <ImageOff className="i" />
      {name && <b>{name}</b>}
      <span>{translate(REASONS[reason])}</span>
    </div>
  );
}

function HtmlArtifactCard(props: {
  readonly artifact: HtmlArtifact;
  readonly directory: string;
  readonly onWorkspacePreview?: ((path: string) => void) | undefined;
}) {
  const { artifact, directory, onWorkspacePreview } = props;
  const { path, name, title, status, sourcePartID } = artifact;
  const file = resolveFileReferenceInWorkspace(directory, path);
  const content = (
    <>
      <DocumentFileIcon name={name || pathBaseName(path)} />
      <span className="hac-name">{name}</span>
      {title && <span className="hac-title">{title}</span>}
      {status === "completed" ? (
        <span className="hac-state hac-open">
          <ExternalLink className="i i-s" />
          {translate("artifact.preview")}
        </span>
      ) : (
        <span className="hac-state">
          {translate(status === "running" ? "artifact.htmlWriting" : "artifact.htmlFailed")}
        </span>
      )}
    </>
  );
  const marks = {
    "data-testid": "html-artifact-card",
    "data-artifact-status": status,
    "data-source-part-id": sourcePartID,
    title: path,
  };
  if (status !== "completed" || !file || !onWorkspacePreview) {
    return (
      <div className="html-artifact-card" {...marks}>
        {content}
      </div>
    );
  }
  return (
    <button
      type="button"
      className="html-artifact-card is-clickable"
      aria-label={translate("artifact.open", { name })}
      onClick={() => onWorkspacePreview(file.absolutePath)}
      {...marks}
    >
      {content}
    </button>
  );
}
