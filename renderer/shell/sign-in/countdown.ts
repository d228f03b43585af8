import { onScopeDispose, readonly, ref, type Ref } from 'vue'

/** The seconds until something may be asked for again. */
export function useCountdown(): { secondsLeft: Readonly<Ref<number>>; start(seconds?: number): void } {
  const secondsLeft = ref(0)
  let timer: ReturnType<typeof setInterval> | undefined

  function start(seconds = 60) {
    clearInterval(timer)
    secondsLeft.value = seconds
    timer = setInterval(() => {
      secondsLeft.value = Math.max(0, secondsLeft.value - 1)
      if (secondsLeft.value === 0) clearInterval(timer)
    }, 1000)
  }
  onScopeDispose(() => clearInterval(timer))

  return { secondsLeft: readonly(secondsLeft), start }
}
