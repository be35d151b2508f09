/** Word takes signs from fonts that only some machines have, by these fonts' own codes. These signs every machine has. */
const SIGNS: Readonly<Record<string, string>> = {
  symbol: "2d− a3≤ a8♦ ae→ b0° b1± b3≥ b4× b7• d8¬ de⇒",
  wingdings: "6c● 6e■ 6f□ 71❑ 72❒ 75◆ 76❖ 9f• a1○ a7▪ a8◻ d8➢ df← e0→ e8➔ f0⇨ fb✗ fc✓ fd☒ fe☑",
};
const BY_CODE: ReadonlyMap<string, string> = new Map(
  Object.entries(SIGNS).flatMap(([font, signs]) =>
    signs.split(" ").map((each): [string, string] => [`${font} ${each.slice(0, 2)}`, each.slice(2)]),
  ),
);

/** The code counts from 0 or from 0xf000. */
export function commonSign(font: string, code: number): string | undefined {
  return BY_CODE.get(`${font.toLowerCase()} ${(code & 0xff).toString(16)}`);
}
