/*
 * Reads the packages and Python versions that a script declares in a comment block, and checks
 * such declarations. `readPythonScriptMetadata` counts the opening lines, lets `findMetadata`
 * collect the comments of a closed block, has `parseMetadata` turn them into TOML values and
 * checks the two fields it uses. `validatePythonEnvironmentSpec` applies the same two field checks
 * to a spec that comes from elsewhere. Failures of these checks are thrown as
 * `PythonEnvironmentError`, whose code tells bad metadata from bad requirements.
 */
import { parse } from 'smol-toml'

/** Which packages a Python environment has. */
export interface PythonEnvironmentSpec {
  requirements: readonly string[]
  requiresPython?: string
}

export class PythonEnvironmentError extends Error {
  override readonly name = 'PythonEnvironmentError'
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

const MAX_REQUIREMENTS = 32
const MAX_METADATA_LENGTH = 16_384
/** It names neither an address nor a path. */
const REQUIREMENT = /^[a-z\d][a-z\d '"._[\],<>=!~*;()+-]{0,255}$/i
/**
 * Tests characters and length, so `>=3.11, <4` passes, while a letter or a semicolon fails.
 */
const PYTHON_VERSIONS = /^[\d \t<>=!~.*,]{0,128}$/

/** What a script says about itself in comments, as PEP 723 has it. Most say nothing. */
export function readPythonScriptMetadata(source: string): PythonEnvironmentSpec | undefined {
  const lines = source.split(/\r?\n/)
  // Allows blanks at the end, which `findMetadata` doesn't: a script with `# /// script ` is
  // refused as not closed instead of being taken for one without metadata.
  const openings = lines.filter((line) => /^# \/\/\/ script\s*$/.test(line)).length
  if (openings === 0) return undefined
  const comments = findMetadata(lines)
  if (!comments) throw invalidMetadata('Python script metadata is not closed.')
  // The length includes the `# ` of each line and the line breaks between them.
  if (openings > 1 || comments.join('\n').length > MAX_METADATA_LENGTH) {
    throw invalidMetadata('Declare one bounded PEP 723 script metadata block.')
  }

  // A block without dependencies is valid and gives an empty list. Other fields and tables are
  // ignored.
  const { dependencies = [], 'requires-python': requiresPython } = parseMetadata(comments)
  if (!areRequirements(dependencies)) {
    throw new PythonEnvironmentError(
      'python_dependency_requirement_invalid',
      'Use at most 32 package requirements from the public package index; URLs, paths and executable installers are not supported.',
    )
  }
  // Leaves the key out instead of setting it to undefined.
  if (requiresPython === undefined) return { requirements: dependencies }
  if (!arePythonVersions(requiresPython)) throw invalidMetadata('requires-python must be a Python version specifier.')
  return { requirements: dependencies, requiresPython }
}

export function validatePythonEnvironmentSpec(spec: PythonEnvironmentSpec | undefined): void {
  const isValid =
    spec &&
    areRequirements(spec.requirements) &&
    (spec.requiresPython === undefined || arePythonVersions(spec.requiresPython))
  if (isValid) return
  throw new PythonEnvironmentError(
    'python_dependency_requirement_invalid',
    'Use bounded public-index package requirements and a valid Python version constraint.',
  )
}

/** The comments of the first block that is closed. */
function findMetadata(lines: readonly string[]): string[] | undefined {
  // Undefined outside a block, a list inside one.
  let comments: string[] | undefined
  for (const line of lines) {
    // Has to come before the next test, which would take the closing line for a comment.
    if (comments && /^# \/\/\/[ \t]*$/.test(line)) return comments
    // A line such as `#x` or `print(1)` drops what was collected, so the block counts as not
    // closed.
    if (comments && /^#( |$)/.test(line)) comments.push(line)
    else comments = line === '# /// script' ? [] : undefined
  }
  return undefined
}

function parseMetadata(comments: readonly string[]): Record<string, unknown> {
  try {
    // Takes off one blank at most, so `#   "rich"` keeps two of its three and a bare `#` becomes
    // an empty line.
    return parse(comments.map((line) => line.replace(/^# ?/, '')).join('\n'))
  } catch {
    throw invalidMetadata('Python script metadata must be valid TOML.')
  }
}

function areRequirements(value: unknown): value is string[] {
  // The type is tested first, because a regular expression would turn a number into text and might
  // accept it.
  const isRequirement = (text: unknown) => typeof text === 'string' && REQUIREMENT.test(text)
  return Array.isArray(value) && value.length <= MAX_REQUIREMENTS && value.every(isRequirement)
}

function arePythonVersions(value: unknown): value is string {
  return typeof value === 'string' && PYTHON_VERSIONS.test(value)
}

function invalidMetadata(message: string): PythonEnvironmentError {
  return new PythonEnvironmentError('python_environment_metadata_invalid', message)
}
