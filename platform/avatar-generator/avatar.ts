import { drawAdventurer } from './drawings/adventurer.ts'
import { drawAgent } from './drawings/agent.ts'
import { drawInitials } from './drawings/initials.ts'
import { drawPattern } from './drawings/pattern.ts'
import { drawPixelPerson } from './drawings/pixel-person.ts'
import { drawPortrait } from './drawings/portrait.ts'
import { drawRobotFace } from './drawings/robot-face.ts'
import { drawRobot } from './drawings/robot.ts'
import { drawSketch } from './drawings/sketch.ts'
import { createSeededChoice, type Choose } from './seeded-choice.ts'
import { SIDE } from './shapes.ts'

const DRAWINGS = {
  'pixel-art': drawPixelPerson,
  bottts: drawRobot,
  'bottts-neutral': drawRobotFace,
  adventurer: drawAdventurer,
  lorelei: drawPortrait,
  notionists: drawSketch,
  initials: drawInitials,
  shapes: drawPattern,
  avataaars: drawAgent,
} satisfies Record<string, (choose: Choose, seed: string) => string>

export type AvatarGeneratorStyle = keyof typeof DRAWINGS

/**
 * A square SVG document, always the same for the same style and seed. No element has an id, so any number of avatars
 * can stand in one document.
 */
export function drawAvatar(style: AvatarGeneratorStyle, seed: string): string {
  const drawing = DRAWINGS[style](createSeededChoice(`${DEAL}\n${style}\n${seed}`), seed)
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${SIDE} ${SIDE}">${drawing}</svg>`
}

/** Shuffles all avatars. This shuffle was picked because the presets of each style differ well from one another. */
const DEAL = 202094348
