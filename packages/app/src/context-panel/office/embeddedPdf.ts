import moduleUrl from "pdfjs-dist/build/pdf.min.mjs?url";
import workerSource from "pdfjs-dist/build/pdf.worker.min.mjs?raw";

let workerUrl: string | undefined;

/** For pictures on slides that are PDFs themselves. The page may start workers only from its own memory. */
export function embeddedPdfRenderer(): { readonly moduleUrl: string; readonly workerUrl: string } {
  workerUrl ??= URL.createObjectURL(new Blob([workerSource], { type: "text/javascript" }));
  return { moduleUrl: new URL(moduleUrl, import.meta.url).href, workerUrl };
}
