/** Texts in groups, which may hold groups. */
export interface CatalogTree {
  readonly [key: string]: string | CatalogTree
}

/** The catalog, with the fallback's texts wherever it has none, in the fallback's order. */
export function deepMergeCatalog(fallback: CatalogTree, catalog: CatalogTree): CatalogTree {
  const merged = new Map(Object.entries(fallback))
  for (const [key, value] of Object.entries(catalog)) {
    if (typeof value === 'string') {
      merged.set(key, value)
    } else {
      const below = merged.get(key)
      merged.set(key, deepMergeCatalog(typeof below === 'object' ? below : {}, value))
    }
  }
  return Object.fromEntries(merged)
}

/** Each catalog over the same fallback. */
export function mergeLocaleCatalogs<Locale extends string>(
  fallback: CatalogTree,
  catalogs: Readonly<Record<Locale, CatalogTree>>,
): Record<Locale, CatalogTree> {
  const merged = Object.entries<CatalogTree>(catalogs).map(([locale, catalog]) => [
    locale,
    deepMergeCatalog(fallback, catalog),
  ])
  return Object.fromEntries(merged) as Record<Locale, CatalogTree>
}
