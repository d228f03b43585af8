import path from 'node:path'
import { THEMES } from '../../renderer/shell/kit/themes.ts'
import { startGallery } from './open-gallery.ts'

// `node tests/kit-gallery/pictures.ts FOLDER [BEGINNING-OF-A-NAME …]` draws the kit, a markdown text, the model picker,
// the settings, the screen of conversations, its panels and their list, in every theme, in English and Chinese.
const folder = path.resolve(process.argv[2] ?? '.')
const chosen = process.argv.slice(3)
await draw('kit', path.join(import.meta.dirname, 'page'), '#select')
await draw('markdown', path.join(import.meta.dirname, '../markdown/page'), '.quillstead-diagram__picture svg')
const models = path.join(import.meta.dirname, '../model-connections/page')
await draw('model-picker', models, 'main:has([role="menuitemradio"])')
await draw('model-connections', models, 'article:has-text("Halden AI") .provider__chevron', 'section=models')
await draw('model-connection-new', models, '[role="dialog"]', 'section=models&dialog=new')
const settings = path.join(import.meta.dirname, '../settings/page')
await draw('settings', settings, '[role="dialog"] [role="combobox"]', 'settings=general')
await draw('settings-account', settings, '.account-deletion button', 'section=account')
await draw('settings-capabilities', settings, '.device-permissions button', 'section=systemCapabilities')
await draw('diagnostics-upload', settings, '.diagnostic-report [type="checkbox"]', 'section=diagnostics')
await draw('diagnostics', settings, '.diagnostic-report .quillstead-button--primary', 'panel')
const automation = path.join(import.meta.dirname, '../automation/page')
await draw('automation', automation, '.automation-row:last-child .automation-row__menu')
await draw('automation-edit', automation, '.automation-row__name')
const growth = path.join(import.meta.dirname, '../learning/page')
await draw('growth', growth, '#growth-tab-overview')
await draw('growth-learned', growth, '#growth-tab-learned')
await draw('growth-dreams', growth, '#growth-tab-dreams', 'state=dreaming')
await draw('growth-settings', growth, '#growth-tab-settings')
await draw('growth-evidence', growth, '[data-testid="growth-experience"] .growth-link')
await draw('growth-fresh', growth, '#growth-tab-overview', 'state=fresh')
await draw('growth-failing', growth, '#growth-tab-overview', 'state=failing')
const conversation = path.join(import.meta.dirname, '../conversation/page')
await draw(
  'new-conversation',
  conversation,
  '.landing:has(.quillstead-case-strip) .growth-pulse',
  'new&attachments_preview=0',
)
await draw('workbench', conversation, '.qs-operation-card__task-list', 'drawn=1')
await draw('workbench-panel', conversation, '.workbench-layout__surface input', 'drawn=1&surface=files')
await draw('workbench-approval', conversation, '.dock-frame h2', 'drawn=1&approval_preview=1')
await draw('workbench-question', conversation, '.dock-frame h2', 'drawn=1&ask=one')
await draw('workbench-deliveries', conversation, '.timeline-entry__artifact-images', 'drawn=1&deliveries')
await draw('workbench-templates', conversation, '.presentation-template-card', 'drawn=1&templates')
for (const part of ['1', '2', '3', 'more', 'notices']) {
  await draw(`tool-results-${part}`, conversation, '.timeline-entry', `drawn=1&steps=${part}&unfolded`)
}
const panels = path.join(import.meta.dirname, '../surface-panels/page')
await draw('panel-terminal', panels, '.xterm-rows:has-text("404")', 'panel=terminal')
await draw('panel-diff', panels, '.diff-surface__files', 'panel=diff')
await draw('panel-subagent', panels, '.timeline-entry table', 'panel=subagent')
await draw('panel-mission', panels, '.mission-graph-minimap', 'panel=mission-graph')
await draw('panel-mission-node', panels, '.mission-node-detail table', 'panel=mission-graph&state=node')
for (const panel of ['image', 'activity', 'async-result', 'tool-result']) {
  await draw(`panel-${panel}`, panels, '.panel', `panel=${panel}`)
}
await draw('panel-skill', panels, '.markdown-view__page h1', 'panel=skill-package')
await draw('panel-skill-invalid', panels, '[title="scripts/totals.py"] button', 'panel=skill-package&state=invalid')
await draw('panel-skill-gone', panels, '.quillstead-error-state', 'panel=skill-package&state=gone')
const browser = path.join(import.meta.dirname, '../browser-panel/page')
await draw('panel-browser', browser, '.site')
await draw('panel-browser-settings', browser, '[aria-haspopup=dialog]', 'state=shared')
const computer = path.join(import.meta.dirname, '../computer-use/page')
await draw('computer-use', computer, '.overlay__badge')
await draw('computer-marks', computer, '.overlay__badge', 'marks')
await draw('panel-computer', computer, 'figure img', 'panel=ready')
const market = path.join(import.meta.dirname, '../market/page')
await draw('mcp-servers', market, '[data-reached]', 'scene=tool-servers')
await draw('mcp-server', market, '[data-reached]', 'scene=tool-server')
await draw('mcp-server-new', market, '[data-reached]', 'scene=tool-servers&state=new')
await draw('market-applications', market, '[data-reached]', 'scene=applications')
await draw('market-application', market, '[data-reached]', 'scene=application')
await draw('market-feishu', market, '[data-reached]', 'scene=application&state=feishu-scan')
await draw('market-plug-ins', market, '[data-reached]', 'scene=plug-ins')
await draw('market-plug-in', market, '[data-reached]', 'scene=plug-in')
await draw('market-figma', market, '[data-reached]', 'scene=plug-in&state=figma-waiting')
await draw('market-skills', market, '[data-reached]', 'scene=skills')
await draw('market-skill', market, '[data-reached]', 'scene=skill')
await draw('market-skill-import', market, '[data-reached]', 'scene=skills&state=import')
const projects = path.join(import.meta.dirname, '../shared-projects/page')
await draw('projects', projects, '[data-reached]', 'scene=projects')
await draw('project', projects, '[data-reached]', 'scene=workspace')
await draw('project-draft', projects, '[data-reached]', 'scene=draft')
await draw('project-catalog', projects, '[data-reached]', 'scene=catalog')
await draw('project-invite', projects, '[data-reached]', 'scene=members&state=invited')
await draw('project-share', projects, '[data-reached]', 'scene=sharing&state=review')
await draw('project-join', projects, '.invitation-preview', 'scene=joining')
const remote = path.join(import.meta.dirname, '../remote-connection/page')
await draw('remote', remote, '[data-shown]', 'accounts')
await draw('remote-new', remote, '.qr-login__code img', 'state=new&scan')
await draw('remote-trouble', remote, '.channel-account footer', 'state=trouble')
await draw('remote-platforms', remote, '.platform-list__platform:last-child', 'state=platforms')
await draw('remote-no-device', remote, '.platform-list__platform', 'state=no-device')
const cases = path.join(import.meta.dirname, '../case-showcase/page')
await draw('cases', cases, '.quillstead-case-strip h2')
await draw('case-file', cases, '.timeline-entry__artifact-preview', 'at=/cases/scans')
const tasks = path.join(import.meta.dirname, '../task-hub/page')
await draw('task-hub', tasks, '.task-hub-card h2')
await draw('task-detail', tasks, 'article h1', 'at=/tasks/ferry')
await draw('task-report', tasks, 'aside button', 'at=/tasks/ferry')
await draw('task-mine', tasks, '.task-hub-card h2', 'at=/tasks/mine')
await draw('sidebar', path.join(import.meta.dirname, '../sidebar/page'), '#drawn')

/** The picture is taken when that element has been there and pressed. */
async function draw(name: string, pageFolder: string, lastElement: string, query = 'still'): Promise<void> {
  if (chosen.length > 0 && !chosen.some((beginning) => name.startsWith(beginning))) return
  const gallery = await startGallery(pageFolder)
  try {
    for (const theme of THEMES) {
      for (const language of ['en', 'zh']) {
        const page = await gallery.open(`?${query}&theme=${theme.name}&lang=${language}`, { reducedMotion: 'reduce' })
        await page.locator(lastElement).first().dispatchEvent('click')
        const file = path.join(folder, `${name}-${theme.name}-${language}.png`)
        await page.screenshot({ path: file })
        console.log(file)
        await page.close()
      }
    }
  } finally {
    await gallery.close()
  }
}
