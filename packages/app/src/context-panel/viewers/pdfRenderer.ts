import { getDocument, type PDFDocumentProxy, PDFWorker } from "pdfjs-dist";
import RendererWorker from "pdfjs-dist/build/pdf.worker.min.mjs?worker&inline";

/**
 * Character maps, fonts and decoders that some documents need. The renderer's worker can't load files by itself, so the
 * page hands them over, each when it is asked for.
 */
const DATA_FILES = import.meta.glob<string>(
  [
    "../../../../../node_modules/pdfjs-dist/cmaps/*.bcmap",
    "../../../../../node_modules/pdfjs-dist/standard_fonts/*.{pfb,ttf}",
    "../../../../../node_modules/pdfjs-dist/wasm/{jbig2,openjpeg,qcms_bg}.wasm",
  ],
  { query: "?url&inline", import: "default" },
);

class RendererData {
  async fetch({ filename }: { readonly filename: string }): Promise<Uint8Array> {
    const path = Object.keys(DATA_FILES).find((known) => known.endsWith(`/${filename}`));
    const address = await DATA_FILES[path ?? ""]?.();
    if (!address) throw new Error(`The PDF renderer has no ${filename}`);
    return new Uint8Array(await (await fetch(address)).arrayBuffer());
  }
}

export interface PdfOpening {
  readonly document: Promise<PDFDocumentProxy>;
  /** Ends everything that belongs to the document. */
  close(): void;
}

/** Opens a document in a worker of its own. The bytes stay the caller's. */
export function openPdf(bytes: Uint8Array): PdfOpening {
  const thread = new RendererWorker();
  const worker = PDFWorker.create({ port: thread });
  const task = getDocument({
    data: bytes.slice(),
    worker,
    useSystemFonts: true,
    useWorkerFetch: false,
    BinaryDataFactory: RendererData,
    // Else the renderer tries it out at the first large picture, with canvases of gigabytes.
    canvasMaxAreaInBytes: 2 ** 30,
    verbosity: 0,
  });
  return {
    document: task.promise,
    close() {
      const end = () => {
        worker.destroy();
        thread.terminate();
      };
      task.destroy().then(end, end);
    },
  };
}
