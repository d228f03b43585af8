import path from 'node:path'
import type { Plugin } from 'rolldown'
import { ROOT } from '../setup/own-node.mjs'

const OURS = path.join(ROOT, 'packages/agent-protocol/src/library-messages.ts')
const THEIRS = /\/gen\/(google\/protobuf\/(any|struct)|status)_pb\.js$/

/** Gives the libraries of the agent protocol messages that are described when they are first used. */
export function libraryMessages(): Plugin {
  return {
    name: 'library-messages',
    resolveId: (source, importer) =>
      THEIRS.test(source) && importer && /\/node_modules\/@(bufbuild|connectrpc)\//.test(importer) ? OURS : null,
  }
}
