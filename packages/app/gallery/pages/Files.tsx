import { DocumentFileIcon } from "../../src/ui/DocumentFileIcon";

export const title = "File icons";

const NAMES =
  "a.pdf a.docx a.docm a.wps a.odt a.xlsx a.xlsm a.ods a.csv a.pptx a.pptm a.odp a.md a.ts a.tsx a.js a.jsx a.css a.scss a.json a.py a.go a.rs a.java a.c a.cpp a.cs a.swift a.kt a.php a.rb a.sql a.vue a.svelte a.html a.yaml a.sh a.png a.txt a.bin".split(
    " ",
  );

export default function Files() {
  return (
    <table style={{ margin: 24, borderSpacing: "16px 4px", fontSize: "var(--fs-13)", columnCount: 2 }}>
      <tbody>
        {[NAMES.slice(0, 20), NAMES.slice(20)].map((row) =>
          (["badge", "tree", "inline"] as const).map((variant) => (
            <tr key={variant + row[0]}>
              <th>{variant}</th>
              {row.map((name) => (
                <td key={name} title={name} style={{ whiteSpace: "nowrap" }}>
                  <DocumentFileIcon name={name} variant={variant} />
                  {variant === "inline" && name.slice(2)}
                </td>
              ))}
            </tr>
          )),
        )}
      </tbody>
    </table>
  );
}
