import { useEffect, useState } from "react";
import { Markdown } from "../../src/markdown/Markdown";
import { Button } from "../../src/ui/Button";
import { useSay } from "../useSay";

export const title = "Markdown";

const ENGLISH = `The old filter averaged the last twelve samples, so ten silent minutes weighed no more than ten seconds. The gain now follows the time between two readings:

$$\\alpha = 1 - e^{-\\Delta t / \\tau}$$

\`\`\`ts
const gain = 1 - Math.exp(-(now - last) / tau);
level += gain * (reading - level); // weighed by time
\`\`\`

| Silence | Error before | Error now |
|---|--:|--:|
| 30 s | 0.8 cm | 0.7 cm |
| 10 min | 6.4 cm | 2.1 cm |

### What changed

- \`src/river/gauge.ts\` weighs each reading with $1 - e^{-t}$, not with its place in the list.
- The *station table* keeps its name; see [the survey](https://example.org/survey) and report.xlsx.
  1. Run the benchmark.
  2. Compare the **last** column.
- [x] Tests for gaps
- [ ] Tests for clocks that go back

> A gauge that has been silent for long says little about the river now.

It costs $5 and $6 each.`;

const CHINESE = `旧的滤波器对最近十二个样本取平均，所以沉默十分钟与沉默十秒的权重一样。现在增益取决于两次读数之间的时间：

$$\\alpha = 1 - e^{-\\Delta t / \\tau}$$

\`\`\`ts
const gain = 1 - Math.exp(-(now - last) / tau);
level += gain * (reading - level); // 按时间加权
\`\`\`

| 沉默 | 之前的误差 | 现在的误差 |
|---|--:|--:|
| 30 秒 | 0.8 厘米 | 0.7 厘米 |
| 10 分钟 | 6.4 厘米 | 2.1 厘米 |

### 改动

- \`src/river/gauge.ts\` 按 $1 - e^{-t}$ 给每次读数加权，而不是按它在列表中的位置。
- *测站表*保留原名；参见[调查](https://example.org/survey)和 report.xlsx。
  1. 运行基准测试。
  2. 比较**最后**一列。
- [x] 缺口测试
- [ ] 时钟回拨测试

> 长时间沉默的水位计几乎说明不了河流现在的情况。`;

const LONG_CODE = `\`\`\`html\n${Array.from({ length: 40 }, (_, line) => `<p class="line">${line + 1}</p>`).join("\n")}\n\`\`\``;

const DIRECTORY = "/projects/tidewatch";
const ARTIFACTS = ["report.xlsx", "src/river/gauge.ts"];

export default function MarkdownPage() {
  const say = useSay();
  const text = say(ENGLISH, CHINESE);
  const [shown, setShown] = useState<number>();
  useEffect(() => {
    if (shown === undefined || shown >= text.length) return undefined;
    const frame = requestAnimationFrame(() => setShown(shown + 6));
    return () => cancelAnimationFrame(frame);
  }, [shown, text]);
  const streaming = shown !== undefined && shown < text.length;
  return (
    <div
      className="thread"
      style={{ display: "grid", gridTemplateColumns: "1fr 1fr", gap: 32, padding: 24, background: "var(--surface)" }}
    >
      <div className="assistant-final-answer">
        <Markdown
          text={shown === undefined ? text : text.slice(0, shown)}
          streaming={streaming}
          streamingKey="answer"
          workspaceDirectory={DIRECTORY}
          workspaceArtifacts={ARTIFACTS}
          onWorkspacePreview={() => {}}
        />
      </div>
      <div style={{ display: "grid", gap: 16, alignContent: "start" }}>
        <Button onClick={() => setShown(0)}>{say("Write it again", "重新书写")}</Button>
        <Markdown text={LONG_CODE} />
        <Markdown text={"Inert: [a link](https://example.org), `code`, **bold**\n\n- [x] done\n\n$x^2$"} inert />
        <Markdown text={say("Plain text,\nline by line.", "纯文本，\n逐行显示。")} />
      </div>
    </div>
  );
}
