import { expect, test } from "vitest";
import { detectCompletionTrigger, insertCompletion } from "./completionTrigger";

/** Chooses a file at the caret, which stands as "|"; nothing when no list of files opens there. */
function choose(written: string, insert = "@采购合同.xlsx "): string | undefined {
  const caret = written.indexOf("|");
  const text = written.replace("|", "");
  const trigger = detectCompletionTrigger(text, caret);
  return trigger && insertCompletion(text, trigger, insert)?.text;
}

test.each([
  ["请查一下@采购|", "请查一下@采购合同.xlsx "],
  ["先看“@|”", "先看“@采购合同.xlsx ”"],
  ["𠮷@采|", "𠮷@采购合同.xlsx "],
  ["👍@采|", "👍@采购合同.xlsx "],
  ["请看@采购|然后总结，再发送", "请看@采购合同.xlsx 然后总结，再发送"],
  ["请看@采购|A项目的数据", "请看@采购合同.xlsx A项目的数据"],
  ["请看@采购|，然后总结", "请看@采购合同.xlsx ，然后总结"],
  ["请看@old/pur|chase.xlsx，然后总结", "请看@采购合同.xlsx ，然后总结"],
  ["请看　@pur|", "请看　@采购合同.xlsx "],
  ["请看@pur|", "请看@采购合同.xlsx "],
  ["قارنه و@pur|", "قارنه و@采购合同.xlsx "],
  ["请核对@12|", "请核对@采购合同.xlsx "],
  ["、com|", "@采购合同.xlsx "],
  ["@a.ts 、|", undefined],
  ["See @pur|chase/old.md now", "See @采购合同.xlsx  now"],
  ["写信给user@ho|", undefined],
  ["rené@ho|", undefined],
  ["和/或|", undefined],
])("a file chosen in %s", (written, result) => {
  expect(choose(written)).toBe(result);
});

test.each([
  ["给方法加上@Te", false],
  ["见：@font-f", false],
  ["请看@a.t", true],
  ["See @te", true],
])("whether %s surely names a file", (written, isSure) => {
  expect(detectCompletionTrigger(written, written.length)?.isSure).toBe(isSure);
});
