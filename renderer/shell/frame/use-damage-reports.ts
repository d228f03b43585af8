import type { DamageReport } from '@quillstead/types/damage-reports'
import { computed, type ComputedRef, onScopeDispose, ref } from 'vue'
import { askDesktop, isDesktopClient, listenDesktopEvent } from '../bridge/desktop-bridge.ts'
import { getLogger } from '../diagnostics/logger.ts'

export interface DamageReports {
  /** One after the other. */
  current: ComputedRef<DamageReport | undefined>
  reveal(report: DamageReport): Promise<void>
  /** The user has seen it. Other windows forget it, too. */
  settle(report: DamageReport): Promise<void>
}

/** What a disk has damaged. The device finds its part only when it starts, which is after the page. */
export function useDamageReports(): DamageReports {
  const reports = ref<DamageReport[]>([])
  let stop = () => {}
  let isOver = false

  async function read() {
    reports.value = await askDesktop('damage_report_list')
  }

  async function follow() {
    const off = await listenDesktopEvent('damage-reported', () => void read().catch(complain))
    if (isOver) off()
    else stop = off
    await read()
  }

  if (isDesktopClient()) follow().catch(complain)
  onScopeDispose(() => {
    isOver = true
    stop()
  })

  return {
    current: computed(() => reports.value[0]),
    reveal: ({ keptPath }) => askDesktop('damage_report_reveal', { keptPath }),
    async settle({ keptPath }) {
      reports.value = reports.value.filter((report) => report.keptPath !== keptPath)
      await askDesktop('damage_report_settle', { keptPath })
    },
  }
}

function complain(error: unknown): void {
  getLogger('DamageReports').warn('Reports of damaged data are out of reach', error)
}
