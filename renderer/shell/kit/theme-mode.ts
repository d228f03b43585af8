/*
 * Resolves a theme preference to one theme and writes it to an element as `data-theme` and the
 * `dark` class. The start, `setPreference` and changes of the media query all go through `apply`,
 * which reads the shared `preference`. The listener on the media query stays until the caller runs
 * `dispose`.
 */
import { readonly, ref, type Ref } from 'vue'
import { DEFAULT_THEME, type ThemeName } from './themes.ts'

/** "system" follows the system between the light theme and the night. */
export type ThemePreference = ThemeName | 'system'

export interface ThemeModeOptions {
  preference: ThemePreference
  /**
   * Runs on each apply: already during setup, and also when the mode comes out the same as before.
   */
  onModeChange?(mode: ThemeName): void
  target?: HTMLElement
  mediaQuery?: MediaQueryList
  lightTheme?: ThemeName
}

export interface ThemeModeController {
  mode: Readonly<Ref<ThemeName>>
  setPreference(preference: ThemePreference): ThemeName
  dispose(): void
}

/** Keeps the design tokens of an element, as a rule the whole page, on the preferred theme. */
export function useThemeMode({
  preference: initialPreference,
  onModeChange,
  target = document.documentElement,
  mediaQuery = matchMedia('(prefers-color-scheme: dark)'),
  lightTheme = DEFAULT_THEME,
}: ThemeModeOptions): ThemeModeController {
  let preference = initialPreference
  const mode = ref<ThemeName>(lightTheme)

  function apply() {
    mode.value = preference !== 'system' ? preference : mediaQuery.matches ? 'night' : lightTheme
    target.dataset['theme'] = mode.value
    target.classList.toggle('dark', mode.value === 'night')
    onModeChange?.(mode.value)
    return mode.value
  }

  // Under a fixed theme the listener stays attached and does nothing, so a return to 'system'
  // needs no new one.
  function followSystem() {
    if (preference === 'system') apply()
  }

  apply()
  mediaQuery.addEventListener('change', followSystem)
  return {
    mode: readonly(mode),
    setPreference(next) {
      preference = next
      return apply()
    },
    dispose: () => mediaQuery.removeEventListener('change', followSystem),
  }
}
