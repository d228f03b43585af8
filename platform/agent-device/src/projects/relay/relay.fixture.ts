/*
 * Runs a real cloud server on a loopback port for the length of one test and sets up people to use
 * it. Accounts, devices, credentials and invitations are made over HTTP through `call`; what
 * `person` gives back then opens relay connections to the same port. Each such connection can act
 * as home and as visitor at once. The cleanup is tied to the running test, so all this has to be
 * started inside one.
 */
import { randomUUID } from 'node:crypto'
import { createCloud } from '@quillstead/cloud/server'
import { temporaryFolder } from '@quillstead/cloud/service.fixture'
import { SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { onTestFinished } from 'vitest'
import { RELAY_PATH } from '../../../wire/relay-messages.ts'
import type { Lane } from '../contract.ts'
import type { ProjectServices } from './project-services.ts'
import type { ProjectMember } from '../project-store.ts'
import { createRelayConnection, type RelayAddress } from './relay-connection.ts'
import { createWaitingRecords } from './waiting-records.ts'

export const bytes = (text: string): Uint8Array => new TextEncoder().encode(text)
export const textOf = (record: Uint8Array): string => new TextDecoder().decode(record)

/**
 * With this, whether a home is served rests on the configured address and the list given to
 * `serve` alone.
 */
export const ANY_SERVICE: ProjectServices = { allows: () => true, began() {} }

/** The real service with people who each have a device. Their homes answer every record with who has sent it. */
export async function startRelayService() {
  const dir = temporaryFolder()
  // Holds just the newest code, whoever it was sent to. People have to be made one after the
  // other, or one may register with the code of another.
  let lastCode = ''
  const deliver = ({ code }: { code: string }) => void (lastCode = code)
  // The first start names no port and the server reports the one it got. A restart passes that
  // port and the same folder, so that addresses handed out earlier still lead there.
  const start = (port?: number) => createCloud({ dir, port, pageOrigins: [], version: '1', deliver, log: console })
  let cloud = await start()
  const { port } = cloud
  // Reads the variable when the test ends, so it closes the server that `restart` has put there,
  // not the first one.
  onTestFinished(() => cloud.close())

  async function call<Data>(method: string, path: string, body?: object, token = ''): Promise<Data> {
    const response = await fetch(`http://127.0.0.1:${port}/api/v1${path}`, {
      method,
      headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
      body: body && JSON.stringify(body),
    })
    // The body is parsed before the status is looked at, because a refusal carries its message in
    // there too.
    const { data, message } = (await response.json()) as { data: Data; message: string }
    if (!response.ok) throw new Error(message)
    return data
  }

  async function person(email: string) {
    await call('POST', '/auth/email/send-code', { email, scene: 'register' })
    const password = 'correct7horse'
    const registration = { email, code: lastCode, password, password_confirm: password, client_type: 'desktop' }
    type SignedIn = { token: { access_token: string }; user: { id: string } }
    const { token, user } = await call<SignedIn>('POST', '/auth/email/register', registration)
    const accessToken = token.access_token

    // The credential is asked for the id that has just been enrolled, so the order matters. Each
    // call draws a new id, which makes it another device of the same account.
    async function enrol() {
      const deviceId = randomUUID()
      await call('POST', '/device-control/devices:enrol', { device_id: deviceId, catalog_head: '' }, accessToken)
      const asked = { device_id: deviceId }
      const path = '/device-control/relay-credentials'
      const { credential } = await call<{ credential: string }>('POST', path, asked, accessToken)
      return { deviceId, address: { url: `ws://127.0.0.1:${port}${RELAY_PATH}`, credential, service: 'service' } }
    }
    const { deviceId, address } = await enrol()

    return {
      id: user.id,
      token: accessToken,
      deviceId,
      address,
      // Gives the address only: `deviceId` and the homes in `project` still name the first device.
      secondDevice: async () => (await enrol()).address,
      project: () => {
        const projectId = randomUUID()
        const home = { ...SAMPLE_SCOPE.home, deviceId: { value: deviceId } }
        const owner = { value: user.id }
        const people = { ownerPrincipalId: owner, resourceTenantId: owner }
        // The order of the spreads counts: the person's own ids have to come after the sample's to
        // replace them.
        const scope = { ...SAMPLE_SCOPE, ...people, home, projectId: { value: projectId } }
        return { id: projectId, name: 'Novel', binding: sampleBinding({ scope }) }
      },
      connect: (as = address) => connect(as),
    }
  }
  type Person = Awaited<ReturnType<typeof person>>

  return {
    port,
    person,
    ask: (by: Person, method: string, path: string, body: object) => call(method, path, body, by.token),
    // Takes both sides: the owner creates a link, then the guest redeems its secret. One
    // redemption uses it up, so each guest needs a call of their own.
    async invite(owner: Person, guest: Person, projectId: string) {
      const rights = { role: 'collaborator', can_edit_files: true, can_start_run: false }
      const invitation = { ...rights, target: { kind: 'link' }, expires_in_seconds: 86_400, max_redemptions: 1 }
      type Created = { invitation: { id: string }; secret: string }
      const path = `/hosted-projects/${projectId}/invitations`
      const { invitation: created, secret } = await call<Created>('POST', path, invitation, owner.token)
      await call('POST', `/hosted-projects/invitations/${created.id}:accept`, { secret }, guest.token)
    },
    hasEnded: (projectId: string) =>
      cloud.store.get<{ ended_at: number | null }>('SELECT ended_at FROM shared_projects WHERE id = ?', projectId)
        ?.ended_at !== null,
    // Closes first, since the port and folder are used again. Connected devices lose their lanes
    // and try again by themselves after 500 ms, then 1,000 ms, doubling up to 30 seconds.
    async restart() {
      await cloud.close()
      cloud = await start(port)
    },
  }
}

function connect(address: RelayAddress) {
  const lanes = new Set<Lane>()
  const device = {
    members: [] as ProjectMember[],
    openLanes: () => lanes.size,
    relay: createRelayConnection(
      {
        setMembers: (_, members) => void (device.members = members),
        open(_, purpose, principalId) {
          // No limit here, or a flood would not fit: at 65,736 counted bytes a record, the usual 8
          // MiB take only 127 of the 400.
          const answers = createWaitingRecords(Infinity)
          const lane: Lane = {
            send(record) {
              const text = textOf(record)
              answers.add(bytes(`${purpose} ${principalId} ${text}`))
              // 400 records make 26,214,400 bytes, far above the 1 MiB that a connection lets pile
              // up, so the sender has to pause and go on. The ordinary answer is queued before
              // them.
              if (text === 'flood') for (let count = 0; count < 400; count++) answers.add(new Uint8Array(65_536))
              return true
            },
            receive: answers.next,
            close() {
              lanes.delete(lane)
              answers.end()
            },
          }
          lanes.add(lane)
          return lane
        },
      },
      ANY_SERVICE,
      { info() {}, warn: (...words) => console.warn(...words) },
    ),
  }
  device.relay.configure(address)
  // The way to let go is dropped on purpose of staying connected until `close`. The device is
  // returned while it still connects; `open`, `register` and `end` wait for that.
  device.relay.hold()
  onTestFinished(() => device.relay.close())
  return device
}
