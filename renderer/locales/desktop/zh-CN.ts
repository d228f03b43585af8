/*
 * Builds the Chinese desktop catalog from its own set of JSON files, nested exactly like the
 * English one so that the same dotted key finds a text in either language. Nothing here merges
 * English in for a missing text. Instead, the catalog table and the loader table both demand the
 * type of the English object, so a key that is absent here fails the type check. That check sees
 * only keys and strings: an import that pointed into the English folder by mistake would have the
 * right shape and pass.
 */
import diagnosticReports from './zh-CN/diagnosticReports.json'
import accountDeletion from './zh-CN/accountDeletion.json'
import connectivity from './zh-CN/connectivity.json'
import authFlow from './zh-CN/authFlow.json'
import channels from './zh-CN/channels.json'
import common from './zh-CN/common.json'
import dashboard from './zh-CN/dashboard.json'
import errors from './zh-CN/errors.json'
import taskHub from './zh-CN/taskHub.json'
import web from './zh-CN/web.json'
import sharedProject from './zh-CN/sharedProject.json'
import desktopCommon from './zh-CN/desktop/common.json'
import shared from './zh-CN/desktop/shared.json'
import notFound from './zh-CN/desktop/notFound.json'
import router from './zh-CN/desktop/router.json'
import startup from './zh-CN/desktop/startup.json'
import shell from './zh-CN/desktop/shell.json'
import chat from './zh-CN/desktop/chat.json'
import toolNames from './zh-CN/desktop/toolNames.json'
import toolResults from './zh-CN/desktop/toolResults.json'
import deviceFailures from './zh-CN/desktop/deviceFailures.json'
import agentProfile from './zh-CN/desktop/agentProfile.json'
import workspace from './zh-CN/desktop/workspace.json'
import workspaceFiles from './zh-CN/desktop/workspaceFiles.json'
import browser from './zh-CN/desktop/browser.json'
import computerUse from './zh-CN/desktop/computerUse.json'
import automation from './zh-CN/desktop/automation.json'
import remote from './zh-CN/desktop/remote.json'
import skillMarket from './zh-CN/desktop/skillMarket.json'
import settings from './zh-CN/desktop/settings.json'
import consent from './zh-CN/desktop/consent.json'
import permissions from './zh-CN/desktop/permissions.json'
import update from './zh-CN/desktop/update.json'
import workbenchRoutes from './zh-CN/desktop/vnext/routes.json'
import workbenchShell from './zh-CN/desktop/vnext/shell.json'
import workbenchErrorBoundary from './zh-CN/desktop/vnext/errorBoundary.json'
import workbenchConversation from './zh-CN/desktop/vnext/conversation.json'
import workbenchMissionRun from './zh-CN/desktop/vnext/missionRun.json'
import workbenchSurface from './zh-CN/desktop/vnext/surface.json'
import workbenchSystem from './zh-CN/desktop/vnext/system.json'
import workbenchLearning from './zh-CN/desktop/vnext/learning.json'
import workbenchAutomation from './zh-CN/desktop/vnext/automation.json'

/**
 * A new topic has to be added at the same place here as in the English object, since the position
 * is part of the key. A key that only this catalog holds does not widen `MessageKey`, which is
 * derived from the English texts alone. As there, `taskHub` is one object under two paths.
 */
export default {
  diagnosticReports,
  accountDeletion,
  connectivity,
  authFlow,
  channels,
  common,
  dashboard,
  desktop: {
    vnext: {
      routes: workbenchRoutes,
      shell: workbenchShell,
      errorBoundary: workbenchErrorBoundary,
      conversation: workbenchConversation,
      missionRun: workbenchMissionRun,
      surface: workbenchSurface,
      system: workbenchSystem,
      learning: workbenchLearning,
      automation: workbenchAutomation,
    },
    common: desktopCommon,
    shared,
    notFound,
    router,
    startup,
    shell,
    taskHub,
    chat,
    toolNames,
    toolResults,
    deviceFailures,
    agentProfile,
    workspace,
    workspaceFiles,
    browser,
    computerUse,
    automation,
    remote,
    skillMarket,
    settings,
    consent,
    permissions,
    update,
  },
  errors,
  taskHub,
  web,
  sharedProject,
}
