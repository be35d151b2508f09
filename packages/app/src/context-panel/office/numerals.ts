/** Chinese numerals: [DBNum1] in a code asks for those of everyday, [DBNum2] for those on bills. */
const NUMERALS = {
  1: { digits: "〇一二三四五六七八九", places: "十百千" },
  2: { digits: "零壹贰叁肆伍陆柒捌玖", places: "拾佰仟" },
} as const;
const GROUPS = ["", "万", "亿"];

export type Numerals = keyof typeof NUMERALS;
/** 2024 is read "二〇二四" by its digits, "二千〇二十四" as an amount; a date has both. */
export type NumeralReading = "digits" | "amount" | "date";

export function toNumerals(text: string, numerals: Numerals, reading: NumeralReading): string {
  // 1.2E+12 has no such form.
  if (text.includes("E+")) return text;
  return text.replace(/(\.?)(\d+)/g, (_, point: string, run: string) => {
    const isYear = reading === "date" && (run.length > 2 || run.startsWith("0"));
    const isAmount = reading !== "digits" && !isYear && point === "" && run.length <= 4 * GROUPS.length;
    if (!isAmount) return point + run.replace(/\d/g, (digit) => NUMERALS[numerals].digits.charAt(Number(digit)));
    const amount = spell(run, numerals);
    return reading === "date" ? amount.replace(/^一十/, "十") : amount;
  });
}

function spell(run: string, numerals: Numerals): string {
  const { digits, places } = NUMERALS[numerals];
  let words = "";
  let isGap = false;
  for (const [index, digit] of [...run].entries()) {
    const place = run.length - 1 - index;
    if (digit === "0") isGap = words !== "";
    else {
      words += (isGap ? digits.charAt(0) : "") + digits.charAt(Number(digit)) + places.charAt((place % 4) - 1);
      isGap = false;
    }
    const isGroupFilled = /[1-9]/.test(run.slice(Math.max(0, index - 3), index + 1));
    if (place % 4 === 0 && isGroupFilled) words += GROUPS[place / 4];
  }
  return words || digits.charAt(0);
}
