/*
 * Carries out what a user does with a skill: install, uninstall, delete, and import from an
 * archive. Installing and uninstalling share one path that marks the skill busy, waits its turn,
 * does the work, reports it and has the lists read again. Deleting waits for a confirmation first,
 * and the archive import keeps the state of its own dialog. The page supplies the callbacks for
 * refreshing and reopening, while the market runtime supplies the work, the notices and the
 * telemetry.
 */
import { ref, shallowRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import type { TelemetryEventName } from '../../../shell/telemetry/telemetry.ts'
import type { SkillMarketItem } from '../../plugins/index.ts'
import type { SkillMarketRuntime } from '../owner/market-runtime.ts'
import { matchesSkillName } from './skill-identity.ts'
import { canDeleteLocalSkill, deleteSkillTitle, isPublicSkill } from './skill-labels.ts'

/** What the skills take of the market's runtime. */
export type SkillCatalogRuntime = Pick<
  SkillMarketRuntime,
  'publicMarket' | 'localMarket' | 'archive' | 'client' | 'presentation'
>

export interface SkillActionInputs {
  runtime: SkillCatalogRuntime
  describe: (error: unknown) => string
  /** Reads the lists anew. */
  refresh: () => Promise<void>
  /** Takes over what is installed now. */
  showInstalled: (skills: readonly SkillMarketItem[]) => void
  /** The skill has changed: whoever looks at it sees it anew. */
  reopen: (skill: SkillMarketItem) => Promise<void>
  closeDetail: () => void
}

type SkillAction = 'install' | 'uninstall' | 'delete'

const TEXTS = 'desktop.skillMarket'
const SOURCE = 'SkillMarketPage'

/** What the user does with skills. */
export function useSkillActions(inputs: SkillActionInputs) {
  const { runtime, describe, refresh, showInstalled, reopen, closeDetail } = inputs
  const { client, localMarket, publicMarket } = runtime
  const busyKeys = shallowRef<ReadonlySet<string>>(new Set())

  // Marks one action on one skill, such as 'install:abc', for as long as the work runs, and clears
  // the mark on failure too. Result and error pass through unchanged.
  async function whileBusy<Result>(action: SkillAction, skill: SkillMarketItem, work: () => Promise<Result>) {
    const key = `${action}:${skill.id}`
    // A new set each time, because a `shallowRef` reacts to a replaced value and not to `add` or
    // `delete` on the old one.
    busyKeys.value = new Set([...busyKeys.value, key])
    try {
      return await work()
    } finally {
      // Starts from the set as it is now, so marks that others set during the work are kept.
      busyKeys.value = new Set([...busyKeys.value].filter((other) => other !== key))
    }
  }

  /** One after the other, whatever becomes of each. */
  let latest: Promise<unknown> = Promise.resolve()
  function inTurn(work: () => Promise<void>): Promise<void> {
    const turn = latest.then(work)
    // The queue holds on to a version that cannot reject. Otherwise one failed change would make
    // every later `then` skip its work. The caller still gets `turn` with its error.
    latest = turn.catch(() => {})
    return turn
  }

  function track(name: TelemetryEventName, skill: SkillMarketItem): void {
    client.trackEvent(name, skillTelemetryProperties(skill))
  }

  /** What fails is told, and the lists show how far it got. */
  async function change(
    action: 'install' | 'uninstall',
    skill: SkillMarketItem,
    { work, done }: { work: () => Promise<void>; done: string },
  ): Promise<void> {
    // The mark covers the wait in the queue and the refresh afterwards, not just the work itself.
    await whileBusy(action, skill, async () => {
      try {
        await inTurn(work)
        // Gives 'client.skill.installed' or 'client.skill.uninstalled'; the type of `action` keeps
        // other names out.
        track(`client.skill.${action}ed`, skill)
        client.notify('success', done, SOURCE)
        await refresh()
        await reopen(skill)
      } catch (error) {
        client.trackFailure(`client.skill.${action}_failed`, error, skillTelemetryProperties(skill))
        client.notify('error', describe(error), SOURCE)
        // Also after a failure, since the work may have got partway, for example installed
        // something and then missed it in the list.
        await refresh()
      }
    })
  }

  // Installs a public skill through the public market and others through the local one, then looks
  // for the result among the installed skills. A skill already marked as installed skips straight
  // to that look.
  async function install(skill: SkillMarketItem): Promise<void> {
    let importedName = ''
    if (!skill.installed && isPublicSkill(skill)) importedName = (await publicMarket.install({ skill })).name
    else if (!skill.installed) await localMarket.install(skill)
    const { items } = await localMarket.listInstalled()
    showInstalled(items)
    // The imported copy may go by a different name than its listing, so any of four names counts,
    // and the last comparison is also tried the other way round.
    const names = [importedName, skill.name, skill.displayName, skill.identifier]
    const isThere = items.some(
      (item) => names.some((name) => matchesSkillName(item, name)) || matchesSkillName(skill, item.name),
    )
    const name = skill.displayName || skill.name
    // Lands in the `catch` of `change`, so no success is reported for a skill that is not listed.
    if (!isThere) throw new Error(translate(`${TEXTS}.runtimeSkillMissing`, { name }))
  }

  const importDialogOpen = ref(false)
  const importArchivePath = ref('')
  const importDisplayName = ref('')
  const importSkillCategory = ref('')
  const importingArchive = ref(false)

  function closeImportDialog(): void {
    // Keeps the dialog and its fields in place while an archive is being imported.
    if (importingArchive.value) return
    importDialogOpen.value = false
    for (const field of [importArchivePath, importDisplayName, importSkillCategory]) field.value = ''
  }

  return {
    isBusy: (action: SkillAction, { id }: SkillMarketItem) => busyKeys.value.has(`${action}:${id}`),

    installSkill: (skill: SkillMarketItem) =>
      change('install', skill, { work: () => install(skill), done: translate(`${TEXTS}.installSuccess`) }),

    uninstallSkill: (skill: SkillMarketItem) =>
      change('uninstall', skill, {
        work: async () => void (await localMarket.uninstall(skill)),
        done: translate(`${TEXTS}.uninstallSuccess`),
      }),

    deleteSkill(skill: SkillMarketItem): void {
      // A skill that may not be deleted gets a warning with the reason as its title, and no
      // confirmation is asked.
      if (!canDeleteLocalSkill(skill)) return client.notify('warning', deleteSkillTitle(skill), SOURCE)
      client.confirmDelete({
        title: translate(`${TEXTS}.deleteLocalTitle`),
        description: translate(`${TEXTS}.deleteLocalDescription`, { name: skill.displayName }),
        onConfirm: () =>
          whileBusy('delete', skill, async () => {
            try {
              await localMarket.deleteLocal(skill)
              track('client.skill.deleted', skill)
              client.notify('success', translate(`${TEXTS}.deleteSuccess`), SOURCE)
              await refresh()
              closeDetail()
            } catch (error) {
              client.trackFailure('client.skill.delete_failed', error, skillTelemetryProperties(skill))
              // Passed on to the confirmation with readable text instead of a notice here; the
              // original error stays as the cause.
              throw new Error(describe(error), { cause: error })
            }
          }),
      })
    },

    importDialogOpen,
    importArchivePath,
    importDisplayName,
    importSkillCategory,
    importingArchive,
    openImportDialog: () => void (importDialogOpen.value = true),
    closeImportDialog,

    async pickSkillArchive(): Promise<void> {
      try {
        const { canceled, filePath } = await runtime.archive.pick()
        // A cancelled choice leaves an earlier path as it was.
        if (!canceled && filePath) importArchivePath.value = filePath
      } catch (error) {
        client.notify('error', describe(error), SOURCE)
      }
    },

    /** Answers whether there is another skill now. */
    async importArchive(): Promise<boolean> {
      const archivePath = importArchivePath.value
      // A second call during a running import answers false and starts nothing.
      if (!archivePath || importingArchive.value) return false
      const category = importSkillCategory.value.trim()
      const displayName = importDisplayName.value.trim()
      importingArchive.value = true
      try {
        const { name, displayName: shownName } = await localMarket.importArchive({ archivePath, category, displayName })
        client.trackEvent('client.skill.imported', { skill_name: name || 'unknown', ...(category && { category }) })
        const called = shownName || name || translate(`${TEXTS}.localSkillName`)
        client.notify('success', translate(`${TEXTS}.importSuccess`, { name: called }), SOURCE)
      } catch (error) {
        client.trackFailure('client.skill.import_failed', error)
        client.notify('error', describe(error), SOURCE)
        return false
      } finally {
        importingArchive.value = false
      }
      // Must follow the `finally`: while `importingArchive` is true, closing does nothing.
      closeImportDialog()
      return true
    },
  }
}

/**
 * Describes the skill object as passed in, so `installed` is what that object said and not what a
 * later refresh finds.
 */
export function skillTelemetryProperties({ id, name, sourceType, installed, boundToProfile }: SkillMarketItem) {
  return { skill_id: id, skill_name: name, source_type: sourceType, installed, bound_to_profile: boundToProfile }
}
