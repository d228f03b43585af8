import type { DrawnFrame } from '../page-controls.ts'

/** Does something before each of some frames, and answers what each has shown. */
export async function drawnFrames(count: number, act: (frame: number) => void): Promise<DrawnFrame[]> {
  const view = document.querySelector('.conversation-timeline__viewport')!
  const placeOf = (line: Element) => line.getBoundingClientRect().top - view.getBoundingClientRect().top
  const lines = () => [...view.querySelectorAll('p')]
  const read = lines().find((line) => placeOf(line) >= 0)!
  const [text, place] = [read.textContent, placeOf(read)]
  const drawn: DrawnFrame[] = []
  for (let frame = 0; frame < count; frame++) {
    await new Promise((resolve) => requestAnimationFrame(resolve))
    act(frame)
    await nextTask()
    // The same may be said more than once.
    const movements = lines().flatMap((line) => (line.textContent === text ? placeOf(line) - place : []))
    drawn.push({
      movement: Math.round(movements.toSorted((a, b) => Math.abs(a) - Math.abs(b))[0] ?? Number.NaN),
      distance: Math.round(view.scrollHeight - view.clientHeight - view.scrollTop),
      overlap: overlapOf(view),
    })
  }
  return drawn
}

/** How long the page works on such a frame, all but one in twenty of them at least. */
export async function frameWork(count: number, act: (frame: number) => void): Promise<number> {
  const times: number[] = []
  for (let frame = 0; frame < count; frame++) {
    await new Promise((resolve) => requestAnimationFrame(resolve))
    const start = performance.now()
    act(frame)
    await nextTask()
    times.push(performance.now() - start)
  }
  return times.toSorted((a, b) => a - b)[Math.floor(count * 0.95)]!
}

/** It comes after the frame that is being prepared. */
function nextTask(): Promise<unknown> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = resolve
    port2.postMessage(0)
  })
}

/** How far rows in view lie over each other, or apart. */
function overlapOf(view: Element): number {
  const { top, bottom } = view.getBoundingClientRect()
  const boxes = [...view.querySelectorAll('[data-timeline-entry-id]')].map((row) => row.getBoundingClientRect())
  const inView = boxes.filter((box) => box.bottom > top && box.top < bottom)
  return Math.max(0, ...inView.slice(1).map((box, index) => Math.abs(box.top - inView[index]!.bottom)))
}
