/*
 * Lists how the steps of known tools are presented: by which template, in which mode on the
 * timeline, and with which surface and preview, if any. It is data alone. `presentations.ts`
 * unfolds each group into one entry for each of its tools and then looks tools up by canonical key
 * first and by wire name second. Tools share a group only when all of these fields agree, which is
 * why one template occurs in several groups.
 */
import type { ToolPresentation } from './types/calls.ts'

/** Tools that are presented alike, by key with the name by which the model calls them; null for none. */
interface ToolGroup extends Omit<ToolPresentation, 'canonicalKey' | 'wireName'> {
  /**
   * The key is the canonical key with its version, and lookups by key are exact, so each version
   * needs a line of its own. The value becomes `wireName`. With null the entry gets no `wireName`
   * at all: `experience.search@1` can then be found by its key only, and `toolWireName` answers
   * with the name the call came with. Both names are left out of the inherited fields because they
   * are made from these pairs.
   */
  readonly tools: Readonly<Record<string, string | null>>
}

/**
 * Versions that share a wire name must stay in one group. The map by wire name keeps the last
 * entry it is given, so for `plan_get` that is `plan.get@1`, written after `plan.get@2`; this
 * makes no difference only as long as both are presented alike. These groups also come after the
 * entries of the capability catalog and replace them in the maps where a name is the same. As an
 * example, `read_file` leads to T02, mode "surface", surface "files" and preview "file". The tests
 * run hostile results through each key listed here.
 */
export const TOOL_GROUPS: readonly ToolGroup[] = [
  {
    templateId: 'T01',
    timelineMode: 'inline',
    tools: {
      'device.workspace.code.diagnostics@2': 'code_diagnostics',
      'sandbox.environment.prepare@1': 'sandbox_environment_prepare',
      'sandbox.operation.inspect@1': 'sandbox_operation_inspect',
      'sandbox.operation.cancel@1': 'sandbox_operation_cancel',
      'sandbox.environment.inspect@1': 'sandbox_environment_inspect',
    },
  },
  {
    templateId: 'T01',
    timelineMode: 'inline',
    surfaceKind: 'terminal',
    tools: {
      'device.terminal.exec@2': 'run_terminal_command',
      'device.terminal.session.read@2': 'read_terminal',
    },
  },
  {
    templateId: 'T01',
    timelineMode: 'inline-surface',
    surfaceKind: 'execution',
    previewKind: 'execution',
    tools: {
      'application.web.build@1': 'application_web_build',
      'data.python.run@5': 'data_python_run',
    },
  },
  {
    templateId: 'T01',
    timelineMode: 'status',
    surfaceKind: 'terminal',
    tools: {
      'device.terminal.session.close@1': 'close_terminal',
      'device.terminal.session.list@1': 'list_terminals',
      'device.terminal.session.open@1': 'open_terminal',
      'device.terminal.session.resize@1': 'resize_terminal',
      'device.terminal.session.write@2': 'write_terminal',
    },
  },
  {
    templateId: 'T01',
    timelineMode: 'surface',
    surfaceKind: 'terminal',
    tools: {
      'device.cli_agent.session.open@1': 'cli_agent_session',
    },
  },
  {
    templateId: 'T02',
    timelineMode: 'inline',
    tools: {
      'files.list@2': 'files_list',
      'files.inspect@2': 'files_inspect',
      'files.read@2': 'files_read',
      'presentation.template.inspect@1': 'presentation_template_inspect',
      'application.web.read@3': 'application_web_read',
      'project.lent.list@1': 'list_lent_files',
      'project.lent.read@1': 'read_lent_file',
      'resource.file.edit.resume@2': 'resource_file_edit_resume',
    },
  },
  {
    templateId: 'T02',
    timelineMode: 'inline',
    surfaceKind: 'files',
    tools: {
      'device.workspace.file.list@2': 'list_directory',
      'resource.tree.list@2': 'resource_tree_list',
      'workspace.file.list@1': 'workspace_file_list',
    },
  },
  {
    templateId: 'T02',
    timelineMode: 'status',
    tools: {
      'device.resource.read@1': 'device_resource_read',
      'device.resource.inspect@1': 'device_resource_inspect',
      'device.workspace.asset.import@1': 'import_workspace_assets',
      'device.workspace.asset.import@2': 'import_workspace_assets',
      'workspace.asset.import@1': 'workspace_asset_import',
      'workspace.asset.import@2': 'workspace_asset_import',
    },
  },
  {
    templateId: 'T02',
    timelineMode: 'surface',
    surfaceKind: 'files',
    previewKind: 'file',
    tools: {
      'conversation.attachment.read@1': 'conversation_attachment_read',
      'conversation.attachment.read@2': 'conversation_attachment_read_structured',
      'conversation.attachment.inspect@1': 'conversation_attachment_inspect',
      'conversation.attachment.search@1': 'conversation_attachment_search',
      'device.workspace.file.read@3': 'read_file',
      'resource.file.read@3': 'resource_file_read',
      'workspace.file.read@1': 'workspace_file_read',
    },
  },
  {
    templateId: 'T03',
    timelineMode: 'inline',
    tools: {
      'device.workspace.file.import@1': 'import_workspace_file',
      'resource.folder.create@2': 'resource_folder_create',
      'resource.node.rename@3': 'resource_node_rename',
      'resource.node.move@2': 'resource_node_move',
      'resource.node.trash@2': 'resource_node_trash',
      'resource.node.restore@2': 'resource_node_restore',
      'resource.file.edit.begin@3': 'resource_file_edit_begin',
      'resource.file.edit.append@2': 'resource_file_edit_append',
      'resource.file.edit.patch@2': 'resource_file_edit_patch',
      'resource.change-set.commit@3': 'resource_change_set_commit',
    },
  },
  {
    templateId: 'T03',
    timelineMode: 'inline-surface',
    surfaceKind: 'diff',
    previewKind: 'change-or-file',
    tools: {
      'device.workspace.file.diff@2': 'diff_files',
      'device.workspace.file.edit@3': 'edit_file',
      'device.workspace.file.patch@2': 'apply_file_patch',
    },
  },
  {
    templateId: 'T03',
    timelineMode: 'inline-surface',
    surfaceKind: 'files',
    previewKind: 'change-or-file',
    tools: {
      'device.workspace.file.write@2': 'write_file',
      'resource.file.edit.finalize@2': 'resource_file_edit_finalize',
    },
  },
  {
    templateId: 'T03',
    timelineMode: 'inline-surface',
    surfaceKind: 'files',
    previewKind: 'file',
    tools: {
      'resource.file.create@2': 'resource_file_create',
    },
  },
  {
    templateId: 'T03',
    timelineMode: 'status',
    tools: {
      'device.resource.write@1': 'device_resource_write',
      'application.web.configure@4': 'application_web_configure',
      'resource.file.edit.abort@2': 'resource_file_edit_abort',
    },
  },
  {
    templateId: 'T04',
    timelineMode: 'inline',
    tools: {
      'files.search@2': 'files_search',
      'presentation.template.list@1': 'presentation_template_list',
      'commerce.product.comments@1': 'product_comment_tool',
      'commerce.product.detail@1': 'product_detail_tool',
      'commerce.product.search@1': 'product_search_tool',
      'resource.search@2': 'resource_search',
      'task_hub.search@1': 'task_hub_search',
      'task_hub.details@1': 'task_hub_get_details',
      'task_hub.my_tasks.list@1': 'task_hub_list_my_tasks',
      'web.fetch@1': 'web_fetch',
      'web.search@2': 'web_search',
    },
  },
  {
    templateId: 'T04',
    timelineMode: 'inline',
    surfaceKind: 'files',
    tools: {
      'device.workspace.file.find@2': 'find_files',
      'device.workspace.file.search@2': 'search_files',
    },
  },
  {
    templateId: 'T04',
    timelineMode: 'inline-surface',
    tools: {
      'orvandel.category.search@1': 'orvandel_categories',
      'orvandel.category.search@2': 'orvandel_categories',
      'orvandel.category.search@3': 'orvandel_categories',
      'orvandel.market.search@1': 'orvandel_market_prices',
      'orvandel.market.search@2': 'orvandel_market_prices',
      'orvandel.market.search@3': 'orvandel_market_prices',
      'orvandel.shop.search@1': 'orvandel_shop_items',
      'orvandel.shop.search@2': 'orvandel_shop_items',
      'orvandel.shop.search@3': 'orvandel_shop_items',
      'orvandel.coin.recognize@1': 'orvandel_recognize_coin',
      'orvandel.coin.recognize@2': 'orvandel_recognize_coin',
      'orvandel.coin.recognize@3': 'orvandel_recognize_coin',
    },
  },
  {
    templateId: 'T05',
    timelineMode: 'surface',
    surfaceKind: 'browser',
    tools: {
      'device.browser.act@1': 'browser_act',
      'device.browser.observe@1': 'browser_observe',
    },
  },
  {
    templateId: 'T06',
    timelineMode: 'inline',
    tools: {
      'media.inspect@2': 'media_inspect',
    },
  },
  {
    templateId: 'T06',
    timelineMode: 'inline',
    surfaceKind: 'image',
    tools: {
      'vision.analyze@4': 'vision_analyze',
    },
  },
  {
    templateId: 'T06',
    timelineMode: 'status',
    tools: {
      'device.interaction@2': 'device_interaction',
    },
  },
  {
    templateId: 'T06',
    timelineMode: 'surface',
    surfaceKind: 'computer',
    tools: {
      'device.computer.act@1': 'computer_use_act',
      'device.computer.observe@1': 'computer_use_observe',
    },
  },
  {
    templateId: 'T07',
    timelineMode: 'inline',
    tools: {
      'video.scene.preview@1': 'video_scene_preview',
      'video.scene.render@1': 'video_scene_render',
      'video.narrate@1': 'video_narrate',
      'audio.narration.create@1': 'audio_narration_create',
      'device.workspace.video.render@1': 'render_video',
      'device.workspace.file.publish@1': 'publish_workspace_file',
      'artifact.note.create@1': 'artifact_note_create',
    },
  },
  {
    templateId: 'T07',
    timelineMode: 'inline-surface',
    surfaceKind: 'image',
    previewKind: 'artifact',
    tools: {
      'artifact.image.create@1': 'image_generation_tool',
    },
  },
  {
    templateId: 'T07',
    timelineMode: 'inline-surface',
    surfaceKind: 'presentation',
    previewKind: 'artifact',
    tools: {
      'artifact.presentation.author@1': 'presentation_author',
      'artifact.presentation.build@3': 'presentation_build',
      'artifact.presentation.update@2': 'presentation_update',
    },
  },
  {
    templateId: 'T07',
    timelineMode: 'inline-surface',
    surfaceKind: 'video',
    previewKind: 'artifact',
    tools: {
      'artifact.video.create@1': 'video_generation_tool',
    },
  },
  {
    templateId: 'T08',
    timelineMode: 'inline',
    tools: {
      'memory.get@1': 'memory_get',
      'memory.list@1': 'memory_list',
      'memory.search@1': 'memory_search',
      'skills.list@1': 'skills_list',
      'skills.search@1': 'skills_search',
      'skills.resource.read@1': 'skills_resource_read',
    },
  },
  {
    templateId: 'T08',
    timelineMode: 'inline-surface',
    surfaceKind: 'skill-package',
    previewKind: 'skill-package',
    tools: {
      'skill.package.preview.create@1': 'create_skill_package_preview',
      'skill.package.preview.update@1': 'update_skill_package_preview',
      'skills.view@1': 'skills_view',
    },
  },
  {
    templateId: 'T08',
    timelineMode: 'status',
    tools: {
      'tool.catalog.activate@1': 'tool_catalog_activate',
      'tool.catalog.search@1': 'tool_catalog_search',
      'user_memory.remember@2': 'user_memory_remember',
    },
  },
  {
    templateId: 'T09',
    timelineMode: 'inline',
    tools: {
      'experience.propose@2': null,
      'experience.search@1': null,
      'goal.get@3': 'get_goal',
      'goal.list@2': 'list_goals',
      'goal.get@2': 'get_goal',
      'goal.list@1': 'list_goals',
      'device.lark.run@1': 'lark_cli_run',
      'plan.get@2': 'plan_get',
      'plan.update@2': 'plan_update',
      'plan.get@1': 'plan_get',
      'plan.update@1': 'plan_update',
      'task_hub.changes.prepare@1': 'task_hub_prepare_changes',
    },
  },
  {
    templateId: 'T09',
    timelineMode: 'status',
    tools: {
      'experience.publish@1': null,
      'goal.change_status@2': 'change_goal_status',
      'goal.create@3': 'create_goal',
      'goal.update@3': 'update_goal',
      'goal.change_status@1': 'change_goal_status',
      'goal.create@2': 'create_goal',
      'goal.report_progress@1': 'report_goal_progress',
      'goal.update@2': 'update_goal',
      'system.time.current@1': 'get_current_time',
    },
  },
  {
    templateId: 'T10',
    timelineMode: 'status',
    tools: {
      'conversation.create@1': 'create_conversation',
      'conversation.get@1': 'get_conversation',
      'conversation.list@1': 'list_conversations',
      'delegation.cancel@1': 'delegate_cancel',
      'delegation.send@1': 'delegate_send',
    },
  },
  {
    templateId: 'T10',
    timelineMode: 'surface',
    surfaceKind: 'activity',
    tools: {
      'delegation.delegate@1': 'delegate_wait',
      'delegation.delegate@2': 'delegate_wait',
      'delegation.delegate@3': 'delegate_wait',
      'context.read@1': 'context_read',
      'delegation.inspect@2': 'delegate_inspect',
      'delegation.inspect@1': 'delegate_inspect',
      'delegation.retry@1': 'delegate_retry',
      'delegation.spawn@1': 'delegate_spawn',
      'delegation.spawn@2': 'delegate_spawn',
      'delegation.spawn@3': 'delegate_spawn',
      'delegation.join@1': 'delegate_join',
    },
  },
  {
    templateId: 'T11',
    timelineMode: 'status',
    tools: {
      'project.control.interrupt@1': 'interrupt_collaboration_run',
      'project.control.mutate@1': 'change_collaboration_project',
      'project.workspace.reconcile@1': 'reconcile_collaboration_workspace',
    },
  },
  {
    templateId: 'T11',
    timelineMode: 'surface',
    surfaceKind: 'mission-graph',
    tools: {
      'project.control.get@1': 'get_collaboration_project',
    },
  },
  {
    templateId: 'T12',
    timelineMode: 'attention',
    tools: {
      'interaction.request@2': 'interaction_request',
    },
  },
  {
    templateId: 'T12',
    timelineMode: 'inline',
    tools: {
      'decision.evaluate@1': 'decision_evaluate',
    },
  },
  {
    templateId: 'T12',
    timelineMode: 'status',
    tools: {
      'device.network.https@1': 'https_request',
      'conversation.mailbox.ack@1': 'acknowledge_conversation_message',
      'conversation.mailbox.list@2': 'list_conversation_mailbox',
      'conversation.mailbox.outbox.list@2': 'list_sent_conversation_messages',
      'conversation.mailbox.send@2': 'send_conversation_message',
    },
  },
]
