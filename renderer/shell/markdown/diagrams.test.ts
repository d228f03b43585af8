import { mount } from '@vue/test-utils'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { setInterfaceLocale } from '../text/i18n.ts'
import { createDiagramPreviewBlock } from './diagram-preview-block.ts'
import { renderMermaidDiagram } from './diagram-renderer.ts'
import QuillsteadMermaid from './QuillsteadMermaid.vue'

vi.mock(import('./diagram-renderer.ts'), async (original) => ({ ...(await original()), renderMermaidDiagram: vi.fn() }))

const DIAGRAM_FAILURE = '图表暂时无法渲染，请展开源码检查图表语法。'

/** One for each diagram that is being drawn, oldest first. */
let drawings: (PromiseWithResolvers<string> & { source: string })[]

beforeAll(() => setInterfaceLocale('zh-CN'))
beforeEach(() => {
  vi.useFakeTimers()
  drawings = []
  vi.mocked(renderMermaidDiagram).mockImplementation((source) => {
    const drawing = Promise.withResolvers<string>()
    drawings.push({ ...drawing, source })
    return drawing.promise
  })
})
afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

const sources = () => drawings.map(({ source }) => source)

test('a diagram that is being written is drawn after a pause, and keeps its last picture', async () => {
  const block = mount(QuillsteadMermaid, { props: { source: 'a', loading: true, copyLabel: 'Copy' } })
  await vi.advanceTimersByTimeAsync(100)
  await block.setProps({ source: 'ab' })
  await vi.advanceTimersByTimeAsync(239)
  expect(sources()).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(sources()).toEqual(['ab'])

  drawings[0]!.resolve('<svg id="ab"></svg>')
  await vi.advanceTimersByTimeAsync(0)
  await block.setProps({ source: 'ab broken' })
  await vi.advanceTimersByTimeAsync(240)
  drawings[1]!.reject(new Error('broken'))
  await vi.advanceTimersByTimeAsync(0)
  expect(block.find('[role="img"] svg').attributes('id')).toBe('ab')
  expect(block.text()).not.toContain(DIAGRAM_FAILURE)

  await block.setProps({ loading: false })
  expect(block.find('[role="img"] svg').exists()).toBe(false)
  drawings[2]!.reject(new Error('broken'))
  await vi.advanceTimersByTimeAsync(0)
  expect(block.text()).toContain(DIAGRAM_FAILURE)
})

test('one diagram is drawn at a time, and only the latest is shown', async () => {
  const block = mount(QuillsteadMermaid, { props: { source: 'a', copyLabel: 'Copy' } })
  await block.setProps({ source: 'b' })
  await block.setProps({ source: 'c' })
  expect(sources()).toEqual(['a'])
  drawings[0]!.resolve('<svg id="a"></svg>')
  await vi.advanceTimersByTimeAsync(0)
  expect(block.find('[role="img"] svg').exists()).toBe(false)
  expect(sources()).toEqual(['a', 'c'])
  drawings[1]!.resolve('<svg id="c"></svg>')
  await vi.advanceTimersByTimeAsync(0)
  expect(block.find('[role="img"] svg').attributes('id')).toBe('c')

  await block.setProps({ source: 'd' })
  block.unmount()
  drawings[2]!.reject(new Error('nobody is interested'))
  await vi.advanceTimersByTimeAsync(1000)
  expect(sources()).toHaveLength(3)
})

test('the zoom has its bounds, and none of the picture’s controls works without one', async () => {
  const block = mount(QuillsteadMermaid, { props: { source: 'a', copyLabel: 'Copy' } })
  const [smaller, reset, larger] = ['缩小图表', '重置图表缩放', '放大图表'].map((label) =>
    block.get(`[aria-label="${label}"]`),
  )
  expect(larger!.attributes('disabled')).toBeDefined()
  drawings[0]!.resolve('<svg></svg>')
  await vi.advanceTimersByTimeAsync(0)
  for (const [button, presses, zoom] of [
    [larger, 20, '400%'],
    [reset, 1, '100%'],
    [smaller, 9, '25%'],
  ] as const) {
    for (let press = 0; press < presses; press++) await button!.trigger('click')
    expect(reset!.text()).toBe(zoom)
    const { style } = block.get<HTMLElement>('[role="img"]').element
    expect(Number(style.getPropertyValue('--diagram-zoom'))).toBe(Number.parseInt(zoom) / 100)
  }
})

test('the editor gets a diagram below its source, unless the user has removed the block', async () => {
  for (const language of ['text', 'mermaids', ''])
    expect(createDiagramPreviewBlock(language, 'a', vi.fn())).toBeUndefined()

  const applied = vi.fn<(markup: string) => void>()
  for (const language of [' Mermaid ', 'MMD', 'mermaid', 'mermaid']) {
    document.body.append(createDiagramPreviewBlock(language, language, applied)!)
  }
  expect(document.body.textContent).toBe('正在渲染图表…'.repeat(4))
  document.body.lastElementChild!.remove()
  await vi.advanceTimersByTimeAsync(180)
  expect(sources()).toEqual([' Mermaid ', 'MMD', 'mermaid'])

  document.body.lastElementChild!.remove()
  drawings[0]!.resolve('<svg></svg>')
  drawings[1]!.reject(new Error('broken'))
  drawings[2]!.resolve('too late')
  await vi.advanceTimersByTimeAsync(0)
  expect(applied.mock.calls).toEqual([['<svg></svg>'], [DIAGRAM_FAILURE]])
})
