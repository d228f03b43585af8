import { once } from 'node:events'
import net, { type AddressInfo, type Server } from 'node:net'
import { getSystemErrorName } from 'node:util'

/** Has the server listen for this machine alone, and answers its port: the system's choice for 0. */
export async function listenOnLoopback(server: Server, port: number): Promise<number> {
  // Given a host, `listen` loads the resolver and compiles its pattern for IPv6 addresses: 14 ms for which the page
  // engine would wait. This is what it does after that, in the Node that the application brings along.
  const handle = (net as typeof net & Binding)._createServerHandle('127.0.0.1', port, 4)
  if (typeof handle === 'number') {
    throw Object.assign(new Error('No port can be opened'), { code: getSystemErrorName(handle) })
  }
  await once(server.listen(handle), 'listening')
  return (server.address() as AddressInfo).port
}

interface Binding {
  /** Answers the system's error number when it fails. */
  _createServerHandle(address: string, port: number, family: 4): object | number
}
