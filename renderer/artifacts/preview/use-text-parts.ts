import { inject, onBeforeUnmount, shallowRef, watch } from 'vue'
import { describeError, isAbortError } from '../../shell/diagnostics/ui-error.ts'
import { translate } from '../../shell/text/translate.ts'
import type { ArtifactRepository, ArtifactRequest } from '../model/artifact-repository.ts'
import { STARTING_POINT } from '../model/starting-point.ts'

export interface TextPartsProps extends ArtifactRequest {
  repository: ArtifactRepository
  /** Changes with the file. */
  revision: string
}

/** The beginning of a text, which grows when somebody is about to read further. */
export function useTextParts(props: TextPartsProps) {
  const startAt = inject(STARTING_POINT, undefined)
  /** Null until something is read. */
  const text = shallowRef<string | null>(null)
  const failure = shallowRef('')
  let parts: AsyncGenerator<string, void> | undefined
  let isLoading = false

  /** As far as was read before, and as far as the line that is wanted. */
  async function restart(): Promise<void> {
    const { artifact, workspace, repository } = props
    const current = (parts = repository.readTextParts!({ artifact, workspace }))
    failure.value = ''
    await load(current, '', text.value?.length ?? 0)
  }

  async function load(from: AsyncGenerator<string, void>, before: string, length: number): Promise<void> {
    isLoading = true
    const read = [before]
    let [characters, lines] = [before.length, countLines(before)]
    try {
      do {
        const { done, value } = await from.next()
        if (from !== parts) return void from.return()
        if (done) break
        read.push(value)
        characters += value.length
        lines += countLines(value)
      } while (characters < length || lines < (startAt?.value?.line ?? 0))
      text.value = read.join('')
    } catch (error) {
      if (from !== parts || isAbortError(error)) return
      failure.value = describeError(error, translate('desktop.shared.artifacts.preview.readFailed'))
    } finally {
      if (from === parts) isLoading = false
    }
  }

  function loadNear({ target }: Event): void {
    if (!(target instanceof Element) || isLoading || !parts || text.value === null) return
    const { scrollTop, scrollHeight, clientHeight } = target
    if (scrollHeight - scrollTop - clientHeight <= SCREENS_AHEAD * clientHeight) void load(parts, text.value, 0)
  }

  watch(() => props.revision, restart, { immediate: true })
  watch(
    () => startAt?.value,
    () => void (parts && !isLoading && text.value !== null && load(parts, text.value, 0)),
  )
  onBeforeUnmount(() => (parts = undefined))
  return { text, failure, loadNear, restart }
}

const SCREENS_AHEAD = 3

function countLines(text: string): number {
  let lines = 0
  for (let place = text.indexOf('\n'); place >= 0; place = text.indexOf('\n', place + 1)) lines++
  return lines
}
