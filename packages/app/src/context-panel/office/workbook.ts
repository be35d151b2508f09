import { unzip } from "fflate";
import { readStyles } from "./styles";
import { sharedTexts } from "./texts";
import { readWorksheet, type SheetLimits, type WorkbookContext, type Worksheet } from "./worksheet";
import { all, attribute, child, isOn, parseXml, prefixedAttribute } from "./xml";

/** A sheet that is unpacked only when it is looked at: a workbook may have hundreds. */
export interface WorkbookSheet {
  readonly name: string;
  read(): Promise<Worksheet>;
}

/** Programs spell the same part with other letter cases and slashes. */
function plainName(path: string): string {
  return path.replaceAll("\\", "/").replace(/^\//, "").toLowerCase();
}

type Parts = ReadonlyMap<string, string>;

function unpack(bytes: Uint8Array, isWanted: (name: string) => boolean): Promise<Parts> {
  return new Promise((resolve, reject) => {
    unzip(bytes, { filter: ({ name }) => isWanted(plainName(name)) }, (error, files) => {
      if (error) return reject(error);
      const decoder = new TextDecoder();
      resolve(new Map(Object.entries(files).map(([name, data]) => [plainName(name), decoder.decode(data)])));
    });
  });
}

interface Relation {
  readonly id: string;
  /** The last word of its address. */
  readonly type: string;
  readonly target: string;
}

/** What a part refers to. A part without a name is the archive itself. */
function readRelations(parts: Parts, part: string): readonly Relation[] {
  const folder = part.slice(0, part.lastIndexOf("/") + 1);
  const text = parts.get(`${folder}_rels/${part.slice(folder.length)}.rels`);
  return all(text === undefined ? undefined : parseXml(text), "Relationship").map((relation) => ({
    id: attribute(relation, "Id") ?? "",
    type: attribute(relation, "Type")?.split("/").at(-1) ?? "",
    target: resolvePart(folder, attribute(relation, "Target") ?? ""),
  }));
}

function resolvePart(folder: string, target: string): string {
  const path: string[] = [];
  for (const segment of plainName(/^[/\\]/.test(target) ? target : folder + target).split("/")) {
    if (segment === "..") path.pop();
    else if (segment !== ".") path.push(segment);
  }
  return path.join("/");
}

/** Of each sheet no more than the given rows and columns are read. */
export async function readWorkbook(bytes: Uint8Array, limits: SheetLimits): Promise<readonly WorkbookSheet[]> {
  const relationParts = await unpack(bytes, (name) => name.endsWith(".rels"));
  const path =
    readRelations(relationParts, "").find(({ type }) => type === "officeDocument")?.target ?? "xl/workbook.xml";
  const relations = readRelations(relationParts, path);
  const [stylesPath = "", textsPath = ""] = ["styles", "sharedStrings"].map(
    (wanted) => relations.find(({ type }) => type === wanted)?.target,
  );
  const parts = await unpack(bytes, (name) => [path, stylesPath, textsPath].includes(name));

  const workbook = parseXml(parts.get(path) ?? "");
  const styles = parts.get(stylesPath);
  const context: WorkbookContext = {
    styles: readStyles(styles === undefined ? undefined : parseXml(styles)),
    textOf: sharedTexts(parts.get(textsPath) ?? ""),
    isFrom1904: isOn(child(workbook, "workbookPr"), "date1904"),
  };
  return all(child(workbook, "sheets"), "sheet").flatMap((sheet) => {
    const name = attribute(sheet, "name") ?? "";
    const id = prefixedAttribute(sheet, "id")?.value;
    const part = relations.find((each) => each.id === id && each.type === "worksheet")?.target;
    // A sheet may hold only a chart.
    if (part === undefined) return [];
    const drawing = readRelations(relationParts, part).find(({ type }) => type === "drawing")?.target;
    const read = async () => {
      const found = await unpack(bytes, (each) => each === part || each === drawing);
      // Some programs give an empty drawing to each sheet with comments.
      const hasDrawings = /Anchor\b/.test(found.get(drawing ?? "") ?? "");
      return { ...readWorksheet(name, found.get(part) ?? "", limits, context), hasDrawings };
    };
    return { name, read };
  });
}
