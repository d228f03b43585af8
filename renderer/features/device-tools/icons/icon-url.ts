/** The address of a drawn picture, which may be one already. */
export function iconUrl(picture: string): string {
  return picture.startsWith('data:') ? picture : `data:image/svg+xml;charset=utf-8,${encodeURIComponent(picture)}`
}
