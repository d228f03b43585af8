import path from 'node:path'
import { runQuietly } from '../setup/processes.mjs'

/**
 * Packs the application's folder for other Linux systems, and for the updates of those who have it from there. When it
 * has to be `quick`, it becomes larger.
 */
export async function packArchive(folder: string, file: string, quick: boolean): Promise<void> {
  const owner = ['--owner=0', '--group=0', '--numeric-owner']
  const place = ['-C', path.dirname(folder), path.basename(folder)]
  await runQuietly('Packing the archive', 'tar', ['-I', quick ? 'gzip -1' : 'gzip', '-cf', file, ...owner, ...place])
}
