/** An object that comes as JSON and is parsed at its first use. The build writes the files of catalogs this way. */
export function readWhenNeeded(json: string): object {
  let isRead = false
  // Every trap reads it, and then does what would have happened without one.
  const traps = new Proxy<ProxyHandler<object>>(
    {},
    {
      get:
        (_, trap: keyof typeof Reflect) =>
        (texts: object, ...details: unknown[]): unknown => {
          if (!isRead) Object.assign(texts, JSON.parse(json))
          isRead = true
          return Reflect.apply(Reflect[trap], undefined, [texts, ...details])
        },
    },
  )
  return new Proxy({}, traps)
}
