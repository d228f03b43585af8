import { hostedProjectCodec, type HostedProjectCodec } from './codec.ts'

/** What a page loads as a file of its own. Whoever has called this may use the codec. */
export default function initialise(): Promise<HostedProjectCodec> {
  return Promise.resolve(hostedProjectCodec)
}
