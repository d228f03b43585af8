/** Moves the files of two folders to and fro, until it is killed. */
import { readdir } from 'node:fs/promises'
import { createMovingThreads, moveFiles } from './move-files.ts'

let [source = '', target = ''] = process.argv.slice(2)
const threads = createMovingThreads()
for (;;) {
  await moveFiles(source, target, await readdir(source), threads)
  console.log('moved')
  ;[source, target] = [target, source]
}
