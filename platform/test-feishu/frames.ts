import protobuf from 'protobufjs'

/** What goes through a bot's connection, both ways. */
export interface Frame {
  SeqID: number
  LogID: number
  service: number
  method: number
  headers: { key: string; value: string }[]
  payload?: Uint8Array
}

/**
 * Feishu's clients refuse frames in which a required number is left out for being 0. The first two have 64 bits, which
 * makes no difference for small ones.
 */
const { root } = protobuf.parse(`
  syntax = "proto2";
  message Header { required string key = 1; required string value = 2; }
  message Frame {
    required uint32 SeqID = 1;
    required uint32 LogID = 2;
    required int32 service = 3;
    required int32 method = 4;
    repeated Header headers = 5;
    optional bytes payload = 8;
  }`)
const type = root.lookupType('Frame')

export const METHOD = { control: 0, data: 1 }

export function encodeFrame(method: number, headers: Record<string, string>, payload: object): Uint8Array {
  const frame: Frame = {
    SeqID: 0,
    LogID: 0,
    service: 1,
    method,
    headers: Object.entries(headers).map(([key, value]) => ({ key, value })),
    payload: Buffer.from(JSON.stringify(payload)),
  }
  return type.encode(frame).finish()
}

export function decodeFrame(bytes: Uint8Array): { headers: Record<string, string>; payload: unknown } {
  const { headers, payload } = type.decode(bytes) as protobuf.Message & Frame
  return {
    headers: Object.fromEntries(headers.map(({ key, value }) => [key, value])),
    payload: payload?.length ? JSON.parse(Buffer.from(payload).toString()) : null,
  }
}
