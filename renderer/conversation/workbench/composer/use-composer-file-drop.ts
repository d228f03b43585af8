import { onScopeDispose, type Ref, ref } from 'vue'

/** Takes files that are dropped on the composer. Bind the listeners to its outermost element. */
export function useComposerFileDrop(
  canEdit: () => boolean,
  attach: (files: File[]) => void,
): { isOver: Readonly<Ref<boolean>>; listeners: Record<string, (event: DragEvent) => void> } {
  const isOver = ref(false)
  /** A drag enters each element inside before it leaves the one around it. */
  let depth = 0
  onScopeDispose(reset)

  function reset() {
    depth = 0
    isOver.value = false
  }

  function forFiles(handle: (data: DataTransfer) => void) {
    return (event: DragEvent) => {
      if (!event.dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      event.stopPropagation()
      handle(event.dataTransfer)
    }
  }

  return {
    isOver,
    listeners: {
      dragenter: forFiles((data) => {
        data.dropEffect = canEdit() ? 'copy' : 'none'
        if (!canEdit()) return
        depth++
        isOver.value = true
      }),
      dragover: forFiles((data) => {
        data.dropEffect = canEdit() ? 'copy' : 'none'
      }),
      dragleave: forFiles(() => {
        depth = Math.max(0, depth - 1)
        if (depth === 0) reset()
      }),
      drop: forFiles((data) => {
        const files = [...data.files]
        reset()
        if (canEdit() && files.length > 0) attach(files)
      }),
    },
  }
}
