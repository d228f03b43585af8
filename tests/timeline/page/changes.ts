import type { TimelinePageControls } from '../page-controls.ts'
import { messages } from './samples.ts'

type Act = (frame: number) => void

/** What moves the rows of a conversation, each a little in every frame. */
export function changesOf({ props }: TimelinePageControls) {
  const edit = (index: number, change: (text: string) => string) => {
    const entry = props.entries.at(index)!
    props.entries = props.entries.with(index, { ...entry, text: change(entry.text), updatedAt: entry.updatedAt + 1 })
  }
  const setPictureHeight = (height: number) =>
    document.documentElement.style.setProperty('--picture-height', `${height}px`)
  const rowButtons = () => [...document.querySelectorAll<HTMLElement>('[data-timeline-entry-id] button')]

  return {
    'the answer grows': (frame) => edit(-1, (text) => `${text}${frame % 4 ? ' and so on' : '\nThen'}`),
    'new rows come': () => {
      props.entries = [...props.entries, ...messages(props.entries.length, props.entries.length + 1)]
    },
    'pictures load': (frame) => setPictureHeight(frame * 13),
    'pictures go': (frame) => setPictureHeight(Math.max(0, 300 - frame * 13)),
    'reasoning folds and unfolds': (frame) => rowButtons()[frame % rowButtons().length]?.click(),
    'earlier messages arrive': (frame) => {
      const first = props.entries[0]!.occurredAt
      if (frame % 5 === 0) props.entries = [...messages(first - 20, first), ...props.entries]
    },
    'the window changes its width': (frame) => {
      document.querySelector<HTMLElement>('.desk')!.style.width = `${900 - (frame % 20) * 25}px`
    },
    'messages are taken back': (frame) => {
      if (frame % 10 === 0) props.entries = props.entries.toSpliced(props.entries.length - 2, 1)
    },
  } satisfies Record<string, Act>
}
