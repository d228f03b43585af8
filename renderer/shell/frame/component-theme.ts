import { computed, inject, provide, type InjectionKey, type Ref } from 'vue'
import { THEMES, type ThemeName } from '../kit/themes.ts'

/** The look of the interface kit for components that are themed by values, as the design tokens don't reach them. */
export type ComponentKitTheme = ReturnType<typeof createComponentKitTheme>

export function createComponentKitTheme(mode: ThemeName) {
  const { palette } = THEMES.find(({ name }) => name === mode) ?? THEMES[0]!
  return {
    /** Styles made of it are marked with a hash, so that two themes can stand in one page. */
    hashed: true,
    /** It adds to no theme around it. */
    inherit: false,
    tokens: {
      primary: palette.add,
      info: palette.add,
      success: palette.add,
      warning: palette.del,
      error: palette.del,
      background: palette.bg,
      container: palette.surface,
      elevated: palette.surface,
      text: palette.ink,
      secondaryText: palette.sub,
      border: palette.line2,
      secondaryBorder: palette.line,
      radius: 8,
      largeRadius: 12,
      controlHeight: 40,
      fontFamily: 'var(--ds-font-ui)',
      fontSize: 13,
      fastMotion: 'var(--ds-motion-fast)',
      mediumMotion: 'var(--ds-motion-normal)',
      slowMotion: 'var(--ds-motion-slow)',
    },
  }
}

const THEME: InjectionKey<Readonly<Ref<ComponentKitTheme>>> = Symbol('component kit theme')

export function provideComponentKitTheme(mode: Readonly<Ref<ThemeName>>): void {
  provide(
    THEME,
    computed(() => createComponentKitTheme(mode.value)),
  )
}

/** Follows the theme of the page. */
export function useComponentKitTheme(): Readonly<Ref<ComponentKitTheme>> {
  const theme = inject(THEME, undefined)
  if (!theme) throw new Error('The page has no theme for components')
  return theme
}
