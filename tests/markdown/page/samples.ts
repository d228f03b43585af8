/** Texts with everything that the surface draws. */
export const SAMPLES = {
  en: `**Nordlund is the best value**, although it isn’t the cheapest. Hale & Sons is €1,150 lower but leaves out the scaffolding and the flashing, which you would pay for later.

| incl. VAT | Nordlund | Hale & Sons | Brandt |
|---|--:|--:|--:|
| Slate, underlay, labour | €15,940 | €17,270 | €18,600 |
| Scaffolding | €1,480 | not included | €2,100 |
| New flashing at the chimney | €1,000 | not included | €1,200 |
| **Total** | **€18,420** | **€17,270** | **€21,900** |

None of the three covers the cracked chimney pot in photo 4. See [the terms](https://nordlund.example/terms) or https://slate-guide.example, and /Users/mara/Harbour/quotes.xlsx with \`/tmp/notes.md\` and \`quote(3)\`.

# Heading one
## Heading two
### What to ask before signing
- Can they start **before 20 April**?
- What would the chimney pot cost?
  - with the old flashing
  - with new flashing
- [x] Read the guarantee
- [ ] Send the reply

1. Accept the quote
2. Pay the deposit of 20%

   It is due within ten days.
3. Book the scaffolding

> The guarantee covers thirty years, but only if the gutters are cleaned every autumn.

\`\`\`ts
// The deposit, rounded to whole euros
export function deposit(total: number, share = 0.2): number {
  return Math.round(total * share)
}
\`\`\`

\`\`\`mermaid
flowchart LR
  A[Read quotes] --> B{Complete?}
  B -->|yes| C[Accept]
  B -->|no| D[Ask again]
\`\`\`

The area of the roof is $a \\cdot b / \\cos\\alpha$, so

$$\\int_0^1 x^2\\,dx = \\frac{1}{3}$$

---

~~Brandt~~ is out.[^1] ![A slate roof](data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAKAAAAAoCAIAAAD2TmbPAAAAWklEQVR42u3RMQ0AAAgEsZeHEGb8j+iANDkF19S0HhcLAAuwAAuwAAuwAAMWYAEWYAEWYAEGLMACLMACLMACLMCABViABViABViAAQuwAAuwAAuwAAMWYN1sAf2Bi5Zp7RZnAAAAAElFTkSuQmCC)

[^1]: Too expensive.
`,
  zh: `**诺德兰的性价比最高**，虽然不是最便宜的一家。黑尔父子低 €1,150，但不含脚手架和泛水板，这两项以后仍要另付。

| 含税 | 诺德兰 | 黑尔父子 | 布兰特 |
|---|--:|--:|--:|
| 石板瓦、防水层与人工 | €15,940 | €17,270 | €18,600 |
| 脚手架 | €1,480 | 不含 | €2,100 |
| **合计** | **€18,420** | **€17,270** | **€21,900** |

照片 4 里开裂的烟囱帽，三家都没有报价。参见[条款](https://nordlund.example/terms)或https://slate-guide.example，文件在/Users/mara/海港/报价.xlsx里，还有 \`/tmp/笔记.md\`。

### 签字前要问的
- 能否在 **4 月 20 日**之前开工？
- 烟囱帽要多少钱？

1. 接受报价
2. 支付 20% 的定金

> 保修三十年，但每年秋天必须清理檐沟。

\`\`\`python
def 定金(总价: float) -> int:
    """四舍五入到整欧元"""
    return round(总价 * 0.2)
\`\`\`

\`\`\`mermaid
flowchart LR
  A[读取报价] --> B{是否完整？}
  B -->|是| C[接受]
  B -->|否| D[再次询问]
\`\`\`
`,
}
