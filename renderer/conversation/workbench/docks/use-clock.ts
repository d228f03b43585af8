import { onScopeDispose, type Ref, ref } from 'vue'

/** The time in milliseconds, anew each second for as long as the calling component stands. */
export function useClock(isRunning = true): Readonly<Ref<number>> {
  const now = ref(Date.now())
  if (isRunning) {
    const timer = setInterval(() => (now.value = Date.now()), 1000)
    onScopeDispose(() => clearInterval(timer))
  }
  return now
}
