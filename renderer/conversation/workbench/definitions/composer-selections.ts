/** An ability of the product that the agent gets for the next message. */
export interface SelectedCapability {
  readonly id: string
  readonly label: string
  readonly iconUrl?: string
  readonly source: string
}

/** A skill or plug-in that the agent gets for the next message. */
export interface SelectedSkill extends SelectedCapability {
  readonly iconKind?: string
}

/** What the user can add to a message by its name. */
export interface SkillOption {
  readonly id: string
  readonly label: string
  readonly description: string
  /** Everything but a "plugin" is a skill. */
  readonly kind: string
  readonly iconUrl?: string
  readonly iconKind?: string
  readonly aliases?: readonly string[]
  readonly selected: boolean
}
