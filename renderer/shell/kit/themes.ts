/**
 * Lists the themes with their colours and checks unknown values against that list.
 */
export type ThemeName = 'paper' | 'mist' | 'sand' | 'night'

/** The colours of a theme for whatever can't read the design tokens. They are the same as `--ds-palette-*`. */
export interface ThemePalette {
  add: string
  del: string
  bg: string
  surface: string
  ink: string
  sub: string
  line: string
  /**
   * Stands out more from `surface` than `line` does: darker in the light themes, lighter in
   * 'night'.
   */
  line2: string
}

export interface Theme {
  name: ThemeName
  /**
   * `useThemeMode` doesn't read this but compares the name with 'night', so another dark theme
   * needs a change there too.
   */
  dark: boolean
  palette: ThemePalette
}

export const DEFAULT_THEME: ThemeName = 'paper'

/** In the order in which they are offered. */
export const THEMES: readonly Theme[] = [
  {
    name: 'paper',
    dark: false,
    palette: {
      add: '#13594d',
      del: '#a43525',
      bg: '#ebefec',
      surface: '#fcfdfb',
      ink: '#172424',
      sub: '#455353',
      line: '#e3e7e4',
      line2: '#cfd4d0',
    },
  },
  {
    name: 'mist',
    dark: false,
    palette: {
      add: '#14586c',
      del: '#a43525',
      bg: '#e1eaef',
      surface: '#f8fcfd',
      ink: '#17232c',
      sub: '#44525c',
      line: '#dee8ed',
      line2: '#c8d5db',
    },
  },
  {
    name: 'sand',
    dark: false,
    palette: {
      add: '#34563b',
      del: '#a43525',
      bg: '#ede6dc',
      surface: '#fdfaf4',
      ink: '#27201a',
      sub: '#564e47',
      line: '#ece5d9',
      line2: '#dad2c3',
    },
  },
  {
    name: 'night',
    dark: true,
    palette: {
      add: '#82d0b7',
      del: '#eb8376',
      bg: '#0c1617',
      surface: '#162022',
      ink: '#e8e8e2',
      sub: '#b1b2ac',
      line: '#263032',
      line2: '#353f41',
    },
  },
]

/**
 * Compares strictly, so 'Night', null or a number gives false. It goes by `THEMES`, not by the
 * type: a name added to `ThemeName` alone compiles, yet is refused here.
 */
export function isThemeName(value: unknown): value is ThemeName {
  return THEMES.some((theme) => theme.name === value)
}
