import { memberOf } from '../diagnostics/thrown-values.ts'
import { BaseApiService } from '../http/api-service.ts'
import {
  parseAuthTokenResponse,
  parseRefreshTokenResponse,
  readUser,
  type AuthTokenResult,
  type AuthUser,
  type RefreshTokenResult,
} from './auth-replies.ts'

export interface EmailCredentials {
  email: string
  password: string
  client_type: string
}

export interface EmailRegistration {
  email: string
  code: string
  username?: string
  password: string
  confirmPassword: string
}

export interface PasswordChange {
  old_password: string
  new_password: string
  new_password_confirm: string
}

export type FirstPassword = Omit<PasswordChange, 'old_password'>

/** The account at the cloud service. Failures are `ApiError`s whose message is for the user. */
export class AuthApiService extends BaseApiService {
  constructor() {
    super('/v1/auth')
  }

  async login(credentials: EmailCredentials): Promise<AuthTokenResult> {
    const reply = await this.client.post(this.buildPath('/email/login'), credentials, { skipAuth: true })
    return parseAuthTokenResponse(reply)
  }

  /** Ends the sign-in of this token, which needn't be the page's own. */
  async logout(token: string): Promise<void> {
    const headers = { Authorization: `Bearer ${token}` }
    await this.client.post(this.buildPath('/logout'), undefined, { skipAuth: true, timeout: 10_000, headers })
  }

  async register({ confirmPassword, ...form }: EmailRegistration): Promise<AuthTokenResult> {
    const body = { ...form, password_confirm: confirmPassword }
    return parseAuthTokenResponse(await this.client.post(this.buildPath('/email/register'), body, { skipAuth: true }))
  }

  async getCurrentUser(): Promise<AuthUser | null> {
    return readUser(await this.client.get(this.buildPath('/me')))
  }

  async refreshToken(
    body: { refresh_token: string },
    options: { signal?: AbortSignal; timeout?: number } = {},
  ): Promise<RefreshTokenResult> {
    const reply = await this.client.post(this.buildPath('/refresh'), body, { ...options, skipAuth: true })
    return parseRefreshTokenResponse(reply)
  }

  changePassword(body: PasswordChange): Promise<unknown> {
    return this.client.put(this.buildPath('/password'), body)
  }

  async initializePassword({ new_password, new_password_confirm }: FirstPassword): Promise<AuthUser | null> {
    const body = { new_password, new_password_confirm }
    return readUser(await this.client.put(this.buildPath('/password/initialize'), body))
  }

  async updateProfile(changes: Partial<AuthUser>): Promise<AuthUser | null> {
    return readUser(await this.client.put(this.buildPath('/me'), changes))
  }

  async createBrowserHandoff(path: string): Promise<unknown> {
    const reply = await this.client.post(this.buildPath('/browser-handoff'), { redirect_path: path })
    return memberOf(reply, 'data')
  }

  async getGoogleWebRuntimeConfig(application = 'quillstead', surface = 'web'): Promise<unknown> {
    const path = application === 'quillagent' ? `/google/quillagent/${surface}/config` : '/google/web/config'
    return memberOf(await this.client.get(this.buildPath(path), { skipAuth: true }), 'data')
  }
}

const service = new AuthApiService()

/** The one that the page uses. Its forms ask for a password once. */
export const authApi = {
  login: (credentials: EmailCredentials) => service.login(credentials),
  logout: (token: string) => service.logout(token),
  register: (form: Omit<EmailRegistration, 'confirmPassword'>) =>
    service.register({ ...form, confirmPassword: form.password }),
  getCurrentUser: () => service.getCurrentUser(),
  refreshToken: (...request: Parameters<AuthApiService['refreshToken']>) => service.refreshToken(...request),
  changePassword: (body: PasswordChange) => service.changePassword(body),
  initializePassword: (body: FirstPassword) => service.initializePassword(body),
  updateProfile: (changes: Partial<AuthUser>) => service.updateProfile(changes),
  createBrowserHandoff: (path: string) => service.createBrowserHandoff(path),
  getGoogleWebRuntimeConfig: (application?: string, surface?: string) =>
    service.getGoogleWebRuntimeConfig(application, surface),
}
