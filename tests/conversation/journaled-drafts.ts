/** Runs in a page: the unsent messages that would outlast its engine. Whoever reads them waits for what is being written. */
export const JOURNALED_DRAFTS = `new Promise((resolve, reject) => {
  const opening = indexedDB.open('quillstead-drafts')
  opening.onerror = () => reject(opening.error)
  opening.onsuccess = () => {
    const [name] = opening.result.objectStoreNames
    const reading = opening.result.transaction(name).objectStore(name).getAll()
    reading.onsuccess = () => resolve(JSON.stringify(reading.result))
    opening.result.close()
  }
})`
