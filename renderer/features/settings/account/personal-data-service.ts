import { BaseApiService } from '../../../shell/http/api-service.ts'

/** What people may ask about the data that the cloud service keeps of them. */
export class PersonalDataService extends BaseApiService {
  constructor() {
    super('/v1/me')
  }

  requestExport(): Promise<unknown> {
    return this.client.post(this.buildPath('/data-export'))
  }

  requestErasure(scope: string, scopeRef: string): Promise<unknown> {
    return this.client.post(this.buildPath('/erasure'), { scope, scope_ref: scopeRef })
  }

  /** For the account of this token, whoever signs in meanwhile. Answers an unchecked receipt. */
  async requestAccountDeletion(token: string): Promise<unknown> {
    if (!token) throw new Error('Authentication required')
    const headers = { Authorization: `Bearer ${token}` }
    return this.client.post(this.buildPath('/erasure'), { scope: 'account_full' }, { skipAuth: true, headers })
  }

  getMyAccessHistory(days = 90): Promise<unknown> {
    return this.client.get(this.buildPath(`/access-history?${this.buildQuery({ days })}`))
  }
}
