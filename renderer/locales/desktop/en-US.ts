/*
 * Assembles the English desktop catalog: one JSON file per topic goes in, one nested object comes
 * out. The nesting sets the keys, because a dotted key is walked one level per step:
 * "desktop.shared.common.cancel" goes through `desktop` into shared.json, then to its `common` and
 * `cancel`. The object's type is the measure for other code: the Chinese catalog is checked
 * against it, and `MessageKey` and `MessageGroup` are derived from it. Moving or renaming a
 * property here therefore changes which keys pass the type check as well as which are found at run
 * time.
 */
import diagnosticReports from './en-US/diagnosticReports.json'
import accountDeletion from './en-US/accountDeletion.json'
import connectivity from './en-US/connectivity.json'
import authFlow from './en-US/authFlow.json'
import channels from './en-US/channels.json'
import common from './en-US/common.json'
import dashboard from './en-US/dashboard.json'
import errors from './en-US/errors.json'
import taskHub from './en-US/taskHub.json'
import web from './en-US/web.json'
import sharedProject from './en-US/sharedProject.json'
import desktopCommon from './en-US/desktop/common.json'
import shared from './en-US/desktop/shared.json'
import notFound from './en-US/desktop/notFound.json'
import router from './en-US/desktop/router.json'
import startup from './en-US/desktop/startup.json'
import shell from './en-US/desktop/shell.json'
import chat from './en-US/desktop/chat.json'
import toolNames from './en-US/desktop/toolNames.json'
import toolResults from './en-US/desktop/toolResults.json'
import deviceFailures from './en-US/desktop/deviceFailures.json'
import agentProfile from './en-US/desktop/agentProfile.json'
import workspace from './en-US/desktop/workspace.json'
import workspaceFiles from './en-US/desktop/workspaceFiles.json'
import browser from './en-US/desktop/browser.json'
import computerUse from './en-US/desktop/computerUse.json'
import automation from './en-US/desktop/automation.json'
import remote from './en-US/desktop/remote.json'
import skillMarket from './en-US/desktop/skillMarket.json'
import settings from './en-US/desktop/settings.json'
import consent from './en-US/desktop/consent.json'
import permissions from './en-US/desktop/permissions.json'
import update from './en-US/desktop/update.json'
import workbenchRoutes from './en-US/desktop/vnext/routes.json'
import workbenchShell from './en-US/desktop/vnext/shell.json'
import workbenchErrorBoundary from './en-US/desktop/vnext/errorBoundary.json'
import workbenchConversation from './en-US/desktop/vnext/conversation.json'
import workbenchMissionRun from './en-US/desktop/vnext/missionRun.json'
import workbenchSurface from './en-US/desktop/vnext/surface.json'
import workbenchSystem from './en-US/desktop/vnext/system.json'
import workbenchLearning from './en-US/desktop/vnext/learning.json'
import workbenchAutomation from './en-US/desktop/vnext/automation.json'

/**
 * `taskHub` stands here twice and is one object, so "taskHub.report.types.wrong_link" and
 * "desktop.taskHub.report.types.wrong_link" lead to the same text, and a change made in place
 * through one path shows through the other. Other repeated names belong to different files:
 * `common` and `desktop.common`, `desktop.shell` and `desktop.vnext.shell`, `desktop.automation`
 * and `desktop.vnext.automation`. Their imports need distinct names for that reason.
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
