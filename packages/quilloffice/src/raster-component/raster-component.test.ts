import { expect, test } from 'vitest'
import type { ModuleFunction, ModuleLoader } from '../contracts/loaders.ts'
import { EMPTY_MODULE, loaderOf, type ScriptedModule, scriptedModule } from '../contracts/scripted-module.fixture.ts'
import { RasterComponent } from './raster-component.ts'

const ONE = () => 1

/** A module that can do everything, and answers the same two pixels to whatever is drawn. */
async function open(change: (module: ScriptedModule) => void = () => {}) {
  const module = scriptedModule()
  const draw: ModuleFunction = (...values) => {
    module.handOut([7, 8], values.at(-2)!, 4)
    return 0
  }
  const probes = ['execution', 'images', 'pick', 'outer_shadows', 'snapshot_scopes', 'opacity_groups', 'clips']
  const moreProbes = ['rect', 'elliptic', 'office'].map((kind) => `${kind}_gradients`)
  for (const name of [...probes, ...moreProbes, 'gradient_planes', 'compositing']) {
    module.exports[`_qo_skia_${name}_abi`] = ONE
  }
  Object.assign(module.exports, {
    _qo_skia_abi: () => 4,
    _qo_skia_free: (pointer: number) => module.free(pointer),
    _qo_skia_raster: draw,
    _qo_skia_raster_images: draw,
    _qo_skia_raster_begin: (...values: number[]) => {
      module.words[values.at(-1)! / 4] = module.malloc(4)
      return 0
    },
    _qo_skia_raster_step(_task: number, _units: number, slots: number) {
      module.words[slots / 4] = 1
      return 0
    },
    _qo_skia_raster_take: draw,
    _qo_skia_raster_drop: (task: number) => module.free(task),
    _qo_skia_pick(_frame: number, _words: number, slots: number) {
      module.handOut([1, 2, 3, 4, 5, 6, 7], slots)
      return 0
    },
    qo_image_decode_abi: ONE,
    qo_image_decode(_input: number, _bytes: number, slot: number, words: number) {
      module.words[slot / 4] = module.malloc(8)
      module.words.set([2, 1, 0, 0, 0, 0, 0, 0, 8], words / 4)
      return 0
    },
  })
  change(module)
  const component = await RasterComponent.create(loaderOf(module), EMPTY_MODULE)
  return { module, component }
}

/** Two pixels beside each other. */
function frameOf(format = 1, length = 15): Uint32Array {
  const frame = new Uint32Array(length)
  frame.set([0, format, 2, 1])
  return frame
}

test('whatever it does, it leaves nothing in the module’s memory', async () => {
  const { module, component } = await open()
  const pixels = Uint8Array.of(7, 0, 0, 0, 8, 0, 0, 0)
  const picture = { status: 0, width: 2, height: 1, pixels }
  expect(component.raster(frameOf())).toEqual(picture)
  expect(component.rasterImages(frameOf(), new Uint8Array(5))).toEqual(picture)
  expect([...component.pick(frameOf()).words]).toEqual([1, 2, 3, 4, 5, 6, 7])
  expect(component.decodeImage(new Uint8Array(3))).toMatchObject({ status: 0, pixels: new Uint8Array(8) })
  const begun = component.beginRaster(frameOf(), new Uint8Array(5))
  if (!('execution' in begun)) throw new Error('It did not begin')
  expect(() => component.decodeImage(new Uint8Array(3))).toThrow('Component busy')
  expect(() => component.pick(frameOf())).toThrow('Raster instance unavailable')
  expect(() => begun.execution.take()).toThrow('Execution incomplete')
  expect(begun.execution.step()).toEqual({ status: 0, complete: true })
  expect(begun.execution.take()).toEqual(picture)
  expect([component.pick(frameOf()).status, module.lent.size, component.invalid]).toEqual([0, 0, false])
})

const without =
  (...names: string[]) =>
  ({ exports }: ScriptedModule) => {
    for (const name of names) delete exports[`_qo_skia_${name}_abi`]
  }

test.each<[string, (module: ScriptedModule) => void, (component: RasterComponent, module: ScriptedModule) => unknown]>([
  [
    'Raster outer shadow extension unavailable',
    without('outer_shadows', 'opacity_groups'),
    (component) => component.raster(frameOf(15)),
  ],
  [
    'Raster opacity group extension unavailable',
    without('outer_shadows', 'opacity_groups'),
    (component) => component.beginRaster(frameOf(15)),
  ],
  [
    'Raster elliptic gradient extension unavailable',
    without('elliptic_gradients'),
    (component) => component.raster(frameOf(12)),
  ],
  [
    'Image source domain extension unavailable',
    () => {},
    (component) => component.rasterImages(frameOf(6), new Uint8Array()),
  ],
  [
    'Raster inputs must use independent host ArrayBuffers',
    () => {},
    (component, { words }) => component.raster(words.subarray(0, 15)),
  ],
  ['Invalid decode sample demand', () => {}, (component) => component.decodeImage(new Uint8Array(1), 0, 100)],
  ['Invalid decode sample demand', () => {}, (component) => component.decodeImage(new Uint8Array(1), 8193, 8193)],
  [
    'Sized image decode extension unavailable',
    () => {},
    (component) => component.decodeImage(new Uint8Array(1), 100, 100),
  ],
])('"%s" changes nothing', async (message, change, act) => {
  const { module, component } = await open(change)
  expect(() => act(component, module)).toThrow(message)
  expect([component.invalid, component.raster(frameOf()).status]).toEqual([false, 0])
})

test('frames of fewer extensions may be begun than drawn at once', async () => {
  const { component } = await open(without('elliptic_gradients'))
  expect(component.beginRaster(frameOf(12)).status).toBe(0)
})

test('what is too short or too long is refused without the module', async () => {
  const { component } = await open(({ exports }) => {
    exports._qo_skia_raster =
      exports._qo_skia_pick =
      exports.qo_image_decode =
        () => {
          throw new Error('Nobody may call it')
        }
  })
  expect([component.raster(frameOf(1, 9)).status, component.pick(frameOf(1, 9)).status]).toEqual([1, 1])
  const sizes = [0, 32 * 1024 * 1024 + 1].map((length) => component.decodeImage(new Uint8Array(length)).status)
  expect([...sizes, component.invalid]).toEqual([1, 3, false])
})

test.each([
  [1, false],
  [2, true],
  [3, false],
  [4, true],
])('status %i ends the component: %s', async (status, isEnd) => {
  const { module, component } = await open(({ exports }) => {
    exports._qo_skia_raster = exports._qo_skia_raster_begin = () => status
  })
  expect(component.beginRaster(frameOf())).toEqual({ status, pixels: new Uint8Array() })
  expect(component.invalid).toBe(isEnd)
  if (isEnd) return expect(component.supportsImages).toBe(false)
  expect(component.raster(frameOf())).toEqual({ status, pixels: new Uint8Array() })
  expect([component.invalid, module.lent.size]).toEqual([false, 0])
})

type Break = (module: ScriptedModule, usual: ModuleFunction) => ModuleFunction

test.each<[string, string, Break, (component: RasterComponent) => unknown]>([
  [
    'Invalid raster status or ownership',
    '_qo_skia_raster',
    (_, usual) =>
      (...values) =>
        usual(...values)! + 1,
    (component) => component.raster(frameOf()),
  ],
  [
    'Invalid raster result allocation',
    '_qo_skia_raster',
    (module) =>
      (...values) => {
        module.handOut([7, 8, 9], values.at(-2)!, 4)
        return 0
      },
    (component) => component.raster(frameOf()),
  ],
  [
    'Invalid picking output',
    '_qo_skia_pick',
    (module) => (_frame, _words, slots) => {
      module.handOut([1, 2, 3, 4, 5, 6], slots!)
      return 0
    },
    (component) => component.pick(frameOf()),
  ],
  [
    'Invalid picking output',
    '_qo_skia_pick',
    (module) => (frame, _words, slots) => {
      module.words.set([frame!, 7], slots! / 4)
      return 0
    },
    (component) => component.pick(frameOf()),
  ],
  [
    'Invalid decoder ownership',
    'qo_image_decode',
    () => () => 4,
    (component) => component.decodeImage(new Uint8Array(1)),
  ],
  [
    'Invalid execution handle ownership',
    '_qo_skia_raster_begin',
    () => () => 0,
    (component) => component.beginRaster(frameOf()),
  ],
  [
    'Out of luck',
    '_qo_skia_raster',
    () => () => {
      throw new Error('Out of luck')
    },
    (component) => component.raster(frameOf()),
  ],
])('"%s" ends the component', async (message, name, replace, act) => {
  const { component } = await open((module) => {
    module.exports[name] = replace(module, module.exports[name]!)
  })
  expect(() => act(component)).toThrow(message)
  expect(component.invalid).toBe(true)
  expect(() => component.raster(frameOf())).toThrow('Raster instance unavailable')
  expect(() => component.rasterImages(frameOf(), new Uint8Array())).toThrow('Raster image extension unavailable')
})

test('a frame in steps ends with its component', async () => {
  const { component } = await open()
  const begun = component.beginRaster(frameOf())
  if (!('execution' in begun)) throw new Error('It did not begin')
  component.invalidate()
  expect(() => begun.execution.step()).toThrow('Component invalid')
  expect(begun.execution.closed).toBe(true)
})

test('a module has one component, and the interface that is known', async () => {
  const { module } = await open()
  await expect(RasterComponent.create(loaderOf(module), EMPTY_MODULE)).rejects.toThrow('Raster module already owned')
  await expect(open(({ exports }) => void (exports._qo_skia_abi = () => 5))).rejects.toThrow('ABI mismatch')
})

test('a module gets an empty environment and nothing else', async () => {
  const imports = [
    ['env', 'exit'],
    ['wasi_snapshot_preview1', 'environ_sizes_get'],
  ] as const
  const offered = { env: { exit: () => 0 }, wasi_snapshot_preview1: { environ_sizes_get: () => 5 } }
  let exports: Record<string, unknown> = {}
  const load: ModuleLoader = async (_compiled, instantiate) => {
    exports = instantiate(offered).exports
    return scriptedModule({ _qo_skia_abi: () => 4 })
  }
  await RasterComponent.create(load, forwardingModule(imports))
  const [exit, sizes] = [exports['0'], exports['1']] as ((count: number, bytes: number) => number)[]
  new Uint32Array((exports.memory as WebAssembly.Memory).buffer).fill(9, 0, 4)
  expect(sizes!(4, 8)).toBe(0)
  expect([...new Uint32Array((exports.memory as WebAssembly.Memory).buffer, 0, 4)]).toEqual([9, 0, 0, 9])
  expect(() => sizes!(2, 8)).toThrow('Invalid environment output pointer')
  expect(() => exit!(0, 0)).toThrow('ambient access denied: exit')
  const other = forwardingModule([['env', 'open_file']])
  await expect(RasterComponent.create(load, other)).rejects.toThrow('Unexpected raster component import')
})

const MAGIC = [0, 0x61, 0x73, 0x6d, 1, 0, 0, 0]

/** WebAssembly with a memory, that exports what it imports: functions of two numbers, by their position. */
function forwardingModule(imports: readonly (readonly [module: string, name: string])[]): WebAssembly.Module {
  const text = (value: string) => [value.length, ...Buffer.from(value)]
  const section = (id: number, ...content: number[]) => [id, content.length, ...content]
  return new WebAssembly.Module(
    Uint8Array.of(
      ...MAGIC,
      ...section(1, 1, 0x60, 2, 0x7f, 0x7f, 1, 0x7f),
      ...section(2, imports.length, ...imports.flatMap(([module, name]) => [...text(module), ...text(name), 0, 0])),
      ...section(5, 1, 0, 1),
      ...section(
        7,
        imports.length + 1,
        ...text('memory'),
        2,
        0,
        ...imports.flatMap((_, index) => [...text(String(index)), 0, index]),
      ),
    ),
  )
}
