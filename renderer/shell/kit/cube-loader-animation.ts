type Axis = 'x' | 'y' | 'z'

interface Turn {
  axis: Axis
  /** Which of the two layers along the axis turns. */
  layer: -1 | 1
  degrees: number
}

interface Cubie {
  element: HTMLElement
  home: DOMPointReadOnly
  position: DOMPointReadOnly
  orientation: DOMMatrix
}

const TURNS: Turn[] = [
  { axis: 'y', layer: -1, degrees: 90 },
  { axis: 'x', layer: 1, degrees: -90 },
  { axis: 'z', layer: 1, degrees: 90 },
  { axis: 'y', layer: 1, degrees: -90 },
]
const CYCLE = [...TURNS, ...TURNS.toReversed().map((turn) => ({ ...turn, degrees: -turn.degrees }))]

const FIRST_PAUSE_MS = 360
const HIDDEN_PAUSE_MS = 300
const TURN_MS = 620
const PAUSE_BETWEEN_TURNS_MS = 240
const PAUSE_BETWEEN_CYCLES_MS = 520

/**
 * Scrambles and solves the cube of a loader, layer by layer, until the returned function is called.
 * Where that isn't possible or isn't wanted, the cube stays still.
 */
export function startCubeLoaderAnimation(loader: HTMLElement): () => void {
  const stop = new AbortController()
  const end = () => stop.abort()
  const scene = loader.querySelector<HTMLElement>('[data-quillstead-cube-viewport] [data-quillstead-cube-scene]')
  if (!scene || !canTurn(scene)) return end
  const preference = matchMedia('(prefers-reduced-motion: reduce)')
  const cubies = [...scene.querySelectorAll<HTMLElement>('[data-quillstead-cubie]')].map(readCubie)
  if (preference.matches || cubies.length !== 8) return end

  preference.addEventListener('change', end, { signal: stop.signal })
  stop.signal.addEventListener('abort', () => {
    scene.append(...cubies.map((cubie) => cubie.element))
    for (const layer of scene.querySelectorAll('[data-quillstead-cube-layer]')) layer.remove()
    cubies.forEach(goHome)
  })
  cubies.forEach(goHome)
  void play(scene, cubies, stop.signal)
  return end
}

async function play(scene: HTMLElement, cubies: Cubie[], signal: AbortSignal) {
  await pause(FIRST_PAUSE_MS, signal)
  while (!signal.aborted) {
    if (document.hidden) {
      await pause(HIDDEN_PAUSE_MS, signal)
      continue
    }
    for (const turn of CYCLE) {
      await playTurn(scene, cubies, turn, signal)
      await pause(PAUSE_BETWEEN_TURNS_MS, signal)
      if (signal.aborted) return
    }
    cubies.forEach(goHome)
    await pause(PAUSE_BETWEEN_CYCLES_MS, signal)
  }
}

async function playTurn(scene: HTMLElement, cubies: Cubie[], { axis, layer, degrees }: Turn, signal: AbortSignal) {
  const turning = cubies.filter((cubie) => cubie.position[axis] === layer)
  if (turning.length !== 4) return

  const holder = document.createElement('span')
  holder.dataset['quillsteadCubeLayer'] = ''
  holder.style.cssText = 'position: absolute; transform-style: preserve-3d'
  holder.append(...turning.map((cubie) => cubie.element))
  scene.append(holder)

  const [x, y, z] = [axis === 'x', axis === 'y', axis === 'z'].map(Number)
  const rotation = new DOMMatrix().rotateAxisAngle(x, y, z, degrees)
  const animation = holder.animate(
    { transform: [`rotate${axis.toUpperCase()}(0deg)`, `rotate${axis.toUpperCase()}(${degrees}deg)`] },
    { duration: TURN_MS, easing: 'cubic-bezier(0.76, 0, 0.24, 1)', fill: 'forwards' },
  )
  signal.addEventListener('abort', () => animation.cancel(), { once: true })
  const finished = await animation.finished.then(
    () => true,
    () => false,
  )
  if (signal.aborted) return

  if (finished) for (const cubie of turning) rotate(cubie, rotation)
  scene.append(...turning.map((cubie) => cubie.element))
  holder.remove()
}

function canTurn(scene: HTMLElement) {
  return 'DOMMatrix' in window && 'DOMPoint' in window && 'animate' in scene
}

function readCubie(element: HTMLElement): Cubie {
  const { cubeX, cubeY, cubeZ } = element.dataset
  const home = new DOMPointReadOnly(Number(cubeX), Number(cubeY), Number(cubeZ))
  return { element, home, position: home, orientation: new DOMMatrix() }
}

function goHome(cubie: Cubie) {
  cubie.position = cubie.home
  cubie.orientation = new DOMMatrix()
  place(cubie)
}

function rotate(cubie: Cubie, rotation: DOMMatrix) {
  const { x, y, z } = rotation.transformPoint(cubie.position)
  cubie.position = new DOMPointReadOnly(Math.round(x), Math.round(y), Math.round(z))
  cubie.orientation = rotation.multiply(cubie.orientation)
  place(cubie)
}

/** The distance between the cubies grows with the loader, which knows it as `--quillstead-cube-step`. */
function place({ element, position, orientation }: Cubie) {
  const offsets = [position.x, position.y, position.z].map((at) => `calc(${at} * var(--quillstead-cube-step))`)
  element.style.transform = `translate3d(${offsets.join(', ')}) ${orientation.toString()}`
}

function pause(milliseconds: number, signal: AbortSignal) {
  return new Promise<void>((resolve) => {
    if (signal.aborted) return resolve()
    const timer = setTimeout(finish, milliseconds)
    signal.addEventListener('abort', finish)
    function finish() {
      clearTimeout(timer)
      signal.removeEventListener('abort', finish)
      resolve()
    }
  })
}
