/*
 * Holds the agent's own tools as plain data, each row tying a versioned key to the name the model
 * uses, a picture and a template for results. Nothing is run or looked up here. The label table
 * turns each row into an entry whose first name is the wire name, or the key where wire is null,
 * and the texts in the catalogs are found under that first name. No two rows may share a name once
 * normalized, because the lookup keeps only the last one; the tests of the labels check this.
 */
import type { ToolIconKind } from './label-types.ts'

/** What the agent can do by itself that a conversation shows as a tool. Its name stands in the catalogs. */
export interface CapabilityTool {
  /** With its version. */
  readonly key: string
  /** By this name the model calls it. */
  readonly wire: string | null
  /**
   * The label table passes it on as iconKind and gives all these rows the tone "emerald", so the
   * picture is what tells them apart at a glance. "agenda_list", for instance, comes out with
   * "calendar" and "emerald". A new picture has to be added to ToolIconKind before a row can use
   * it.
   */
  readonly icon: ToolIconKind
  /** How its results are presented. */
  readonly template: 'T02' | 'T03' | 'T04' | 'T07' | 'T09' | 'T10' | 'T12'
  /** It asks the user something. */
  readonly attention?: true
  /** When it isn't the key. */
  readonly capability?: string
  /**
   * Only the row of "list_desktop_entries" has one, with the operation "desktop_entries". The type
   * admits no effect but "Read", so a row with another one won't compile until the type is
   * widened. The label table doesn't take this field over, so it changes neither names nor
   * pictures.
   */
  readonly approval?: { readonly operation: string; readonly effect: 'Read' }
}

/**
 * A row can be found by up to three names: "sources.search@1" gives "sources_search",
 * "sources.search@1" and "personal.sources.search@1", all leading to the same label. Where
 * capability is absent or wire is null the key takes that place, so "experience.inspect@1" stands
 * three times in its own entry, which does no harm. The wire name can't be derived from the key,
 * as "goal.draft.save@1" with "save_goal_draft" shows, so it is written out in each row. Whoever
 * changes a wire name has to move its texts in the catalogs as well.
 */
export const capabilityToolEntries: readonly CapabilityTool[] = [
  { key: 'agenda.list@3', wire: 'agenda_list', icon: 'calendar', template: 'T09' },
  { key: 'agenda.get@2', wire: 'agenda_get', icon: 'calendar', template: 'T09' },
  { key: 'agenda.todo.create@2', wire: 'agenda_todo_create', icon: 'calendar', template: 'T09' },
  { key: 'agenda.entry.create@2', wire: 'agenda_entry_create', icon: 'calendar', template: 'T09' },
  { key: 'agenda.todo.update@2', wire: 'agenda_todo_update', icon: 'calendar', template: 'T09' },
  { key: 'agenda.entry.update@2', wire: 'agenda_entry_update', icon: 'calendar', template: 'T09' },
  { key: 'agenda.todo.control@2', wire: 'agenda_todo_control', icon: 'calendar', template: 'T09' },
  { key: 'agenda.entry.control@2', wire: 'agenda_entry_control', icon: 'calendar', template: 'T09' },
  { key: 'agenda.changes.apply@3', wire: 'agenda_changes_apply', icon: 'calendar', template: 'T09' },
  { key: 'goal.sources.catalog@1', wire: 'goal_sources_catalog', icon: 'plugin', template: 'T09' },
  { key: 'goal.sources.resources@1', wire: 'goal_sources_resources', icon: 'plugin', template: 'T09' },
  { key: 'goal.sources.configure@1', wire: 'goal_sources_configure', icon: 'board', template: 'T09' },
  { key: 'goal.sources.list@1', wire: 'goal_sources_list', icon: 'board', template: 'T09' },
  { key: 'interaction.question@2', wire: 'interaction_question', icon: 'question', template: 'T12', attention: true },
  { key: 'dialogue.publish@1', wire: 'dialogue_publish', icon: 'message', template: 'T10' },
  { key: 'agents.create@4', wire: 'agents_create', icon: 'users', template: 'T10' },
  { key: 'tasks.list@1', wire: 'tasks_list', icon: 'board', template: 'T09' },
  { key: 'tasks.inspect@1', wire: 'tasks_inspect', icon: 'board', template: 'T09' },
  { key: 'tasks.control@1', wire: 'tasks_control', icon: 'board', template: 'T09' },
  { key: 'tasks.amend@1', wire: 'tasks_amend', icon: 'board', template: 'T09' },
  { key: 'tasks.verify@1', wire: 'tasks_verify', icon: 'board', template: 'T09' },
  { key: 'tasks.submit_result@1', wire: 'tasks_submit_result', icon: 'board', template: 'T09' },
  { key: 'tasks.followup@1', wire: 'tasks_followup', icon: 'workflow', template: 'T10' },
  { key: 'goal.draft.save@1', wire: 'save_goal_draft', icon: 'board', template: 'T09' },
  { key: 'tasks.handoff@1', wire: 'tasks_handoff', icon: 'workflow', template: 'T10' },
  { key: 'experience.inspect@1', wire: null, icon: 'memory', template: 'T09' },
  { key: 'tasks.start@2', wire: 'tasks_start', icon: 'board', template: 'T09' },
  {
    key: 'device.host.desktop.list@1',
    wire: 'list_desktop_entries',
    icon: 'computer',
    template: 'T09',
    approval: { operation: 'desktop_entries', effect: 'Read' },
  },
  { key: 'environments.list@2', wire: 'environments_list', icon: 'computer', template: 'T09' },
  { key: 'environments.inspect@2', wire: 'environments_inspect', icon: 'computer', template: 'T09' },
  { key: 'agents.self.inspect@1', wire: 'agents_self_inspect', icon: 'users', template: 'T09' },
  { key: 'agents.self.configure@2', wire: 'agents_self_configure', icon: 'users', template: 'T09' },
  { key: 'schedules.list@1', wire: 'schedules_list', icon: 'calendar', template: 'T09' },
  { key: 'schedules.create@1', wire: 'schedules_create', icon: 'calendar', template: 'T09' },
  { key: 'schedules.update@1', wire: 'schedules_update', icon: 'calendar', template: 'T09' },
  { key: 'schedules.control@1', wire: 'schedules_control', icon: 'calendar', template: 'T09' },
  { key: 'tasks.executions.list@1', wire: 'tasks_executions_list', icon: 'board', template: 'T09' },
  { key: 'artifacts.deliver@2', wire: 'artifacts_deliver', icon: 'file', template: 'T10' },
  { key: 'capability.request@1', wire: 'capability_request', icon: 'plugin', template: 'T12', attention: true },
  {
    key: 'sources.attachments.import@1',
    wire: 'sources_attachments_import',
    icon: 'file',
    template: 'T03',
    capability: 'personal.sources.attachments.import@1',
  },
  {
    key: 'sources.attachments.list@1',
    wire: 'sources_attachments_list',
    icon: 'file',
    template: 'T02',
    capability: 'personal.sources.attachments.list@1',
  },
  { key: 'sources.list@1', wire: 'sources_list', icon: 'file', template: 'T02', capability: 'personal.sources.list@1' },
  { key: 'sources.read@1', wire: 'sources_read', icon: 'file', template: 'T02', capability: 'personal.sources.read@1' },
  {
    key: 'sources.result@1',
    wire: 'sources_result',
    icon: 'file',
    template: 'T02',
    capability: 'personal.sources.result@1',
  },
  {
    key: 'sources.search@1',
    wire: 'sources_search',
    icon: 'search',
    template: 'T04',
    capability: 'personal.sources.search@1',
  },
  { key: 'audio.music.create@1', wire: 'audio_music_create', icon: 'audio', template: 'T07' },
  { key: 'audio.effect.create@1', wire: 'audio_effect_create', icon: 'audio', template: 'T07' },
  { key: 'video.template.search@1', wire: 'video_template_search', icon: 'video', template: 'T04' },
  { key: 'video.template.use@1', wire: 'video_template_use', icon: 'video', template: 'T02' },
  { key: 'video.template.package@1', wire: 'video_template_package', icon: 'video', template: 'T07' },
  { key: 'video.template.update@1', wire: 'video_template_update', icon: 'video', template: 'T07' },
  { key: 'context.search@1', wire: 'context_search', icon: 'search', template: 'T04' },
  { key: 'tasks.feedback@1', wire: 'tasks_feedback', icon: 'board', template: 'T09' },
]
