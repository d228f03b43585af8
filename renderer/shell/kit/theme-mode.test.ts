/*
 * Runs `useThemeMode` on a fake media query and a detached element, without touching the page.
 */
import { expect, test } from 'vitest'
import { useThemeMode } from './theme-mode.ts'

test('the theme follows the system only while that is the preference', () => {
  const system = Object.assign(new EventTarget(), { matches: true })
  // `matches` has to change before the event, because the listener reads it from the query again.
  const turn = (dark: boolean) => {
    system.matches = dark
    system.dispatchEvent(new Event('change'))
  }
  const target = document.createElement('div')
  const reported: string[] = []
  const controller = useThemeMode({
    preference: 'system',
    lightTheme: 'mist',
    mediaQuery: system as unknown as MediaQueryList,
    target,
    onModeChange: (mode) => reported.push(mode),
  })
  expect(target.className).toBe('dark')
  turn(false)
  expect(target.dataset['theme']).toBe('mist')
  expect(target.className).toBe('')

  expect(controller.setPreference('sand')).toBe('sand')
  turn(true)
  expect(controller.mode.value).toBe('sand')
  controller.setPreference('system')
  controller.dispose()
  turn(false)
  // Night at the start, mist on turning light, sand when set, night on the return to 'system'.
  // Turning dark under 'sand' and light after `dispose` adds nothing.
  expect(reported).toEqual(['night', 'mist', 'sand', 'night'])
})
