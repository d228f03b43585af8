import type { TemplateHome } from '@quillstead/cloud/families/presentation-templates'
import { type AccountDevice, askDeviceOf } from './account-device.ts'

/** The running device has the templates of its account, and of nobody else. */
export function createTemplateHome(device: AccountDevice): TemplateHome {
  const home: TemplateHome = {
    ask: (accountId, operation, request) =>
      askDeviceOf(device, accountId, 'template_unavailable', (client) =>
        client.askTemplates({ operation, requestJson: JSON.stringify(request) }),
      ),

    async findPicture(name) {
      if (!device.status().ready) return null
      const { principalId } = device.productContext().actor
      return (await home.ask(principalId, 'findPicture', { asked: { name } })).file
    },
  }
  return home
}
