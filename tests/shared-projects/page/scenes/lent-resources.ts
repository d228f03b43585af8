/*
 * Opens the browser for resources that members lend, with one device offering a directory and a
 * file. The selectors lead from the device to its first resource and on into the directory, and
 * play() supplies the answer at each step. In empty there is no device to start from, and in ended
 * the last step fails.
 */
import { create } from '@bufbuild/protobuf'
import { DeviceResourceKind as Kind } from '@quillstead/agent-protocol/hosted_device_resource'
import {
  HostedDeviceResourceSourcesSchema,
  LentDirectorySchema,
} from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import { defineComponent, h } from 'vue'
import { DeviceResourceError } from '../../../../renderer/features/shared-projects/hosted/shared-errors.ts'
import ResourceBrowserDialog from '../../../../renderer/features/shared-projects/resources/ResourceBrowserDialog.vue'
import type { ResourceBrowserPort } from '../../../../renderer/features/shared-projects/resources/use-resource-browser.ts'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'
import { facts, id, uuid } from '../sample-resources.ts'

const SOURCE = 'nav .resource-entry'
const FIRST = 'section > .resource-entry'
/**
 * A later selector depends on the earlier ones: the first resource appears only after the device
 * in the navigation has been chosen.
 */
const PRESSES: Readonly<Record<string, readonly string[]>> = {
  device: [SOURCE],
  directory: [SOURCE, FIRST, 'section > .resource-entry:nth-of-type(5)'],
  ended: [SOURCE, FIRST, '.quillstead-inline-alert--error'],
}

/** What members lend to the project. */
export default {
  states: ['device', 'directory', 'ended', 'empty'],
  open: (state) => defineComponent(() => () => h(ResourceBrowserDialog, { port: { resources: play(state) } })),
  presses: (state) => PRESSES[state] ?? [],
} satisfies Scene

/**
 * Sources and catalogue share one message, so both resources point to the very device that was
 * listed.
 */
function play(state: string): ResourceBrowserPort['resources'] {
  const source = { peerSessionId: uuid(1), deviceId: id(80), ownerPrincipalId: id(81) }
  const sources = create(HostedDeviceResourceSourcesSchema, { sources: state === 'empty' ? [] : [source] })
  return {
    sources: async () => sources,
    // Relies on the first source being there, which holds in every state but empty; that state has
    // no presses to choose a device.
    catalog: async () => ({
      resources: [
        { source: sources.sources[0]!, facts: facts(1, Kind.DIRECTORY), displayName: 'Photos of the yard' },
        { source: sources.sources[0]!, facts: facts(2, Kind.FILE), displayName: 'Budget 2026.xlsx' },
      ],
    }),
    async list() {
      // The device and its catalogue still answer in ended, so the error shows only once the
      // directory is opened.
      if (state === 'ended') throw new DeviceResourceError(1)
      // Whichever directory is asked for, the same four entries come back. Only those of kind 1
      // have a byte length.
      return create(LentDirectorySchema, {
        entries: [
          { name: '2025', kind: 2 },
          { name: 'captions.md', kind: 1, byteLength: 812n },
          { name: 'gate', kind: 0 },
          { name: 'notes.txt', kind: 1, byteLength: 96n },
        ],
      })
    },
    read: async () => new TextEncoder().encode('The gate in the morning\nRopes, from above'),
  }
}
