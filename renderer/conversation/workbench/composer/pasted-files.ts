/** The files of a paste, each with a name. Text has none. */
export function pastedFiles(data: Pick<DataTransfer, 'items' | 'files'> | null, now: number = Date.now()): File[] {
  const items = [...(data?.items ?? [])].filter(({ kind }) => kind === 'file')
  const ofItems = items.map((item) => item.getAsFile()).filter((file) => file !== null)
  const files = ofItems.length > 0 ? ofItems : [...(data?.files ?? [])]
  return files.map((file, index) => (file.name.trim() ? file : named(file, now, index + 1)))
}

function named(file: File, now: number, position: number): File {
  const { type, lastModified } = file
  const [family, subtype = ''] = type.toLowerCase().split('/')
  const extension = subtype.replaceAll(/[^a-z0-9.+-]/g, '') || 'bin'
  const kind = family === 'image' ? 'image' : 'file'
  const name = `clipboard-${kind}-${now}-${position}.${extension === 'jpeg' ? 'jpg' : extension}`
  return new File([file], name, { type, lastModified })
}
