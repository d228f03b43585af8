/*
 * Answers the commands about the draft of a skill with four small files and a preview of them. The
 * texts are encoded to bytes once for the list of resources and again when one is read, so the
 * lengths listed match the content handed out. The state decides whether the draft passes
 * validation or is gone, and the language chooses the main text and the error message.
 */
import { skillItem } from '../../../renderer/features/plugins/skills/skill-items.fixture.ts'

/**
 * Used as resource id of the skill panel as well as preview id and content id here, so that the
 * panel and the answers speak of the same draft.
 */
export const SAMPLE_SKILL_DRAFT = '7c1d2f7e-5f0a-4c39-9f43-0d7c6f3c1a52'

/**
 * The backticks around the script path are escaped, as a bare one would end the template literal.
 */
const SKILL_MD = `---
name: compare-quotes
description: Lines up quotes from tradespeople and says which one is the best value
---

# Comparing quotes

Read every quote to the end before you compare a single price.

1. Write down what each quote includes, position by position.
2. Add what one leaves out at the price that another names for it.
3. Run \`scripts/totals.py\` with the table. It finds sums that don’t add up.

Say first which quote is the best value, and in one sentence why.
`

const SKILL_MD_ZH = `---
name: compare-quotes
description: 逐项对照各家报价，并说明哪一份最划算
---

# 比较报价

先把每份报价读完，再开始比较价格。

1. 逐项写下每份报价包含的内容。
2. 某一份缺少的项目，按其他报价中的价格补上。
3. 用 \`scripts/totals.py\` 核对表格，找出对不上的合计。

先说哪一份最划算，再用一句话说明理由。
`

/**
 * The braces of the Python f-string stay as they are, since a template literal only replaces those
 * after a dollar sign.
 */
const TOTALS = `import csv
import sys


def totals(path):
    """Sums up each column, and tells where the last row says something else."""
    with open(path, newline="") as table:
        head, *rows = csv.reader(table)
    *positions, last = rows
    for column, name in enumerate(head[1:], start=1):
        total = sum(float(row[column] or 0) for row in positions)
        if abs(total - float(last[column])) > 0.005:
            print(f"{name}: {last[column]} should be {total:.2f}")


totals(sys.argv[1])
`

/** What the agent answers about the draft of a skill. */
export function skillAnswers(state: string, isChinese: boolean) {
  const files: readonly [path: string, type: string, role: number, text: string][] = [
    ['SKILL.md', 'text/markdown', 1, isChinese ? SKILL_MD_ZH : SKILL_MD],
    ['references/terms.md', 'text/markdown', 2, '# Terms\n\nAsk for a guarantee in writing.\n'],
    ['references/vat.json', 'application/json', 2, '{ "SE": 25, "PT": 23 }\n'],
    ['scripts/totals.py', 'text/x-python', 3, TOTALS],
  ]
  // Lengths count UTF-8 bytes, not characters: a Chinese character such as 报 takes three, so
  // text.length would be too small for the Chinese version.
  const bytesOf = (text: string) => new TextEncoder().encode(text)
  // Keeps the order of the files, which lets the read command use one index for both lists. Files
  // with role 3, here the script, are marked as not readable by the model.
  const resources = files.map(([path, mediaType, role, text], index) => ({
    path,
    mediaType,
    role,
    byteLength: BigInt(bytesOf(text).length),
    sha256: String(index).repeat(64),
    modelReadable: role !== 3,
  }))
  const contentRef = (mediaType: string) => ({
    contentId: { value: SAMPLE_SKILL_DRAFT },
    mediaType,
    byteLength: 4096n,
    sha256: { value: new Uint8Array(32) },
  })
  // Sets validationPassed and the status together, so the two can't contradict each other.
  const isInvalid = state === 'invalid'
  const preview = {
    previewId: SAMPLE_SKILL_DRAFT,
    identityKey: 'compare-quotes',
    revision: 2n,
    sourceArchiveRef: contentRef('application/zip'),
    sourcePayloadSha256: '0'.repeat(64),
    validationReportRef: contentRef('application/json'),
    validationPassed: !isInvalid,
    status: isInvalid ? 1 : 2,
    createdAtUnixMs: 1_741_600_000_000n,
    updatedAtUnixMs: 1_741_600_900_000n,
  }
  const skill = (isOn: boolean) => skillItem('compare-quotes', { isOn })
  return {
    agent_runtime_skill_preview_inspect() {
      // Only the inspection fails for a draft that is gone; the other commands don't look at the
      // state.
      if (state === 'gone') throw new Error(isChinese ? '这份技能草稿已不存在' : 'This draft of a skill is not there')
      return { preview, resources }
    },
    agent_runtime_skill_preview_read_resource({ request }: { request?: unknown }) {
      const { path: wanted } = request as { path: string }
      // The path has to be one of the four above. Another one gives -1, and reading the text at
      // that index throws.
      const index = files.findIndex(([path]) => path === wanted)
      return { preview, resource: resources[index], content: bytesOf(files[index]![3]) }
    },
    agent_runtime_skill_preview_save: () => ({ preview, skill: skill(false), createdVersion: true }),
    agent_runtime_skill_preview_install: () => ({ preview, skill: skill(true), createdVersion: true }),
  }
}
