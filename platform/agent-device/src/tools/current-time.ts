import { Type } from '@sinclair/typebox'
import { defineTool } from '../tool-contract/tool.ts'

export const currentTimeTool = defineTool({
  key: 'system.time.current@1',
  name: 'get_current_time',
  description: 'Tells the date and the time where the user is.',
  parameters: Type.Object({}),
  run() {
    const now = new Date()
    const { timeZone } = new Intl.DateTimeFormat().resolvedOptions()
    const local = now.toLocaleString('en-GB', { dateStyle: 'full', timeStyle: 'medium' })
    return { time: now.toISOString(), time_zone: timeZone, local_time: local }
  },
})
