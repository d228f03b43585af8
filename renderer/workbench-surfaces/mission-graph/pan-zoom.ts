import { ref, type Ref } from 'vue'
import { followPointer } from './follow-pointer.ts'
import { CANVAS_MARGIN, type FrameBox, nodePositionKey, type NodeBox, type Point } from './frame-layout.ts'
import type { MissionView } from './stored-view.ts'

const MIN_ZOOM = 0.25
const MAX_ZOOM = 2

export interface PanZoomInputs {
  view: MissionView
  viewport: Readonly<Ref<{ width: number; height: number }>>
  /** Keeps the view for the next time. */
  persist: () => void
}

/** How the user moves over the canvas, and moves what lies on it. */
export function usePanZoom({ view, viewport, persist }: PanZoomInputs) {
  const isPanning = ref(false)
  /** The frame or node under way. */
  const draggedId = ref('')

  function drag(press: PointerEvent, id: string, begin: Point, place: (position: Point) => void, end = () => {}): void {
    draggedId.value = id
    followPointer(press, {
      move: ({ x, y }) => place({ x: begin.x + x / view.zoom, y: begin.y + y / view.zoom }),
      end() {
        draggedId.value = ''
        end()
        persist()
      },
    })
  }

  return {
    isPanning,
    draggedId,

    /** What lies under the point stays there; without one it is the corner of the canvas. */
    zoomBy(factor: number, point?: Point): void {
      const zoom = Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, view.zoom * factor))
      if (point) {
        const stay = (at: number, pan: number) => at - ((at - pan) / view.zoom) * zoom
        view.pan = { x: stay(point.x, view.pan.x), y: stay(point.y, view.pan.y) }
      }
      view.zoom = zoom
      persist()
    },

    /** Answers whether that was possible. A frame that is wider than the view shows its beginning. */
    centerFrame(frame: FrameBox | undefined): boolean {
      const { width, height } = viewport.value
      if (!frame || width === 0 || height === 0) return false
      const { zoom } = view
      const centered = width / 2 - (frame.x + frame.width / 2) * zoom
      view.pan = {
        x: Math.max(centered, CANVAS_MARGIN - frame.x * zoom),
        y: CANVAS_MARGIN - frame.y * zoom,
      }
      return true
    },

    panTo(pan: Point): void {
      view.pan = pan
      persist()
    },

    panByPointer(press: PointerEvent): void {
      if (press.button !== 0 || press.target !== press.currentTarget) return
      const begin = view.pan
      isPanning.value = true
      followPointer(press, {
        move: ({ x, y }) => (view.pan = { x: begin.x + x, y: begin.y + y }),
        end() {
          isPanning.value = false
          persist()
        },
      })
    },

    panByWheel({ ctrlKey, metaKey, deltaX, deltaY }: WheelEvent): void {
      if (!ctrlKey && !metaKey) view.pan = { x: view.pan.x - deltaX, y: view.pan.y - deltaY }
    },

    /** The browser scrolls to whatever gets the focus. The canvas follows in its own way. */
    panByScroll(element: HTMLElement): void {
      const { scrollLeft: x, scrollTop: y } = element
      if (x === 0 && y === 0) return
      element.scrollTo(0, 0)
      view.pan = { x: view.pan.x - x, y: view.pan.y - y }
    },

    dragFrame(press: PointerEvent, { frame, x, y }: FrameBox): void {
      if (press.button !== 0 || isOn(press, 'button')) return
      drag(press, frame.id, { x, y }, (position) => view.framePositions.set(frame.id, position))
    },

    dragNode(press: PointerEvent, { node, frameId, localX, localY }: NodeBox): void {
      if (press.button !== 0 || isOn(press, 'button, a')) return
      const key = nodePositionKey(frameId, node.id)
      const place = (position: Point) => view.nodePositions.set(key, position)
      drag(press, node.id, { x: localX, y: localY }, place, () => (view.selectedId = node.id))
    },
  }
}

function isOn({ target }: Event, selector: string): boolean {
  return target instanceof Element && target.closest(selector) !== null
}
