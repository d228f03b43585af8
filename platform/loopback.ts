import { once } from 'node:events'
import type { AddressInfo, Server } from 'node:net'

/** Has the server listen for this machine alone, and answers its port: the system's choice for 0. */
export async function listenOnLoopback(server: Server, port: number): Promise<number> {
  await once(server.listen(port, '127.0.0.1'), 'listening')
  return (server.address() as AddressInfo).port
}
