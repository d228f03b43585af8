/**
 * What the user reads, best first, and how they write times, as the system's settings say. Chromium of some systems has
 * no language but English until another package is installed, and then tells its pages that this is the user's.
 */
export interface SystemLanguages {
  /** For the engine's `--accept-lang`. Empty where the settings name none. */
  read: string[]
  /** Null where the settings name none. */
  clock: string | null
}

export function systemLanguages(env: NodeJS.ProcessEnv, platform = process.platform): SystemLanguages {
  // Elsewhere the engine has all languages, and asks the system itself.
  if (platform !== 'linux') return { read: [], clock: null }
  const messages = localeOf(env.LC_ALL || env.LC_MESSAGES || env.LANG)
  const wanted = messages
    ? [...(env.LANGUAGE ?? '').split(':').map(localeOf), messages].filter((each) => each !== null)
    : []
  return {
    read: [...new Set(wanted.flatMap((each) => [each, new Intl.Locale(each).language]))],
    clock: localeOf(env.LC_ALL || env.LC_TIME || env.LANG),
  }
}

/** "en_GB.UTF-8" is "en-GB". Null for "C", which is no language. */
function localeOf(setting = ''): string | null {
  const [name = ''] = setting.split(/[.@]/)
  if (['', 'C', 'POSIX'].includes(name)) return null
  try {
    return Intl.getCanonicalLocales(name.replaceAll('_', '-'))[0] ?? null
  } catch {
    return null
  }
}
