import { execFile } from 'node:child_process'
import { access, constants, readFile, realpath } from 'node:fs/promises'
import { promisify } from 'node:util'
import { deviceEnvironment, installedProgram } from '../../../terminals/program-start.ts'
import { handOver, type KeptFolder } from './kept-folders.ts'

/** How a box gets the internet: what is written around it, and what is in there. */
export interface BoxNetwork {
  around: readonly string[]
  inside: readonly string[]
}

/**
 * Programs on the user's screen also listen where only the network leads, so the box has one of its own. From there it
 * still reaches the servers of this computer, such as one that is being developed.
 */
export async function boxNetwork(kept: KeptFolder, keepsDesktopAway: boolean): Promise<BoxNetwork> {
  const file = await realpath(NAME_SERVERS).catch(() => NAME_SERVERS)
  if (!keepsDesktopAway) return { around: [], inside: ['--share-net', '--ro-bind-try', file, file] }
  const settings = await readFile(file, 'utf8').catch(() => '')
  // One of this computer can't be reached by its own address, so another stands for whichever there is.
  const isForwarded = /^nameserver\s+[\d.]+\s*$/m.test(settings)
  const others = settings.split('\n').filter((line) => !line.startsWith('nameserver'))
  const own = isForwarded ? [`nameserver ${OWN_NAME_SERVER}`, ...others].join('\n') : settings
  const seen = await handOver(kept, 'resolv.conf', own)
  const ports = await listeningPorts()
  const forward = isForwarded ? ['--dns-forward', OWN_NAME_SERVER] : []
  return {
    around: [installedProgram(PROGRAM)!, ...OWN_NETWORK, ...forward, '-T', ports.join(',') || 'none', '--'],
    inside: [...userIds(), '--share-net', '--ro-bind-try', seen, file],
  }
}

/** Only an ordinary user can make such a network, and some systems have no program for it. */
export async function canKeepDesktopAway(): Promise<boolean> {
  const program = installedProgram(PROGRAM)
  if (process.getuid?.() === 0 || !program) return false
  // Without it the program fails, but leaves a process behind.
  const hasTunnels = await access('/dev/net/tun', constants.R_OK | constants.W_OK).then(
    () => true,
    () => false,
  )
  if (!hasTunnels) return false
  const options = { env: deviceEnvironment(), timeout: 5000 }
  return promisify(execFile)(program, [...OWN_NETWORK, '--', 'true'], options).then(
    () => true,
    () => false,
  )
}

const NAME_SERVERS = '/etc/resolv.conf'
const OWN_NAME_SERVER = '169.254.1.53'

const PROGRAM = 'pasta'
const OWN_NETWORK = '--config-net --quiet --log-file /dev/null --no-map-gw -t none -u none -U none'.split(' ')

/** Around the box, its user is taken for root. */
function userIds(): string[] {
  return ['--uid', String(process.getuid!()), '--gid', String(process.getgid!())]
}

const LISTENS = '0A'

async function listeningPorts(): Promise<number[]> {
  const tables = ['/proc/net/tcp', '/proc/net/tcp6'].map((file) => readFile(file, 'utf8').catch(() => ''))
  const rows = (await Promise.all(tables)).join('\n').split('\n')
  const listening = rows.map((row) => row.trim().split(/\s+/)).filter(([, , , state]) => state === LISTENS)
  return [...new Set(listening.map(([, address]) => Number.parseInt(address!.split(':')[1]!, 16)))]
}
