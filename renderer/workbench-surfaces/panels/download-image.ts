/** Saves the picture under that name, in the way of any download. */
export async function downloadImage(address: string, fileName: string): Promise<void> {
  if (/^data:image\//i.test(address)) return save(address, fileName)
  const content = await fetch(address)
    .then((answer) => (answer.ok ? answer.blob() : undefined))
    .catch(() => undefined)
  // Some servers only let people have their pictures, not pages.
  if (!content) return save(address, fileName)
  const copy = URL.createObjectURL(content)
  save(copy, fileName)
  setTimeout(() => URL.revokeObjectURL(copy), 1000)
}

function save(address: string, fileName: string): void {
  const link = Object.assign(document.createElement('a'), { href: address, download: fileName, rel: 'noreferrer' })
  document.body.append(link)
  link.click()
  link.remove()
}
