import type { MessageKey } from '../text/translate.ts'

/** What is wrong with an entry, as the key of the text that says so. */
export type FormFault = Extract<MessageKey, `dashboard.auth.forms.fault.${string}`> | undefined

export function checkEmail(email: string): FormFault {
  return /^\S+@\S+\.\S+$/.test(email.trim()) ? undefined : 'dashboard.auth.forms.fault.email'
}

export function checkCode(code: string): FormFault {
  return /^[0-9]{6}$/.test(code) ? undefined : 'dashboard.auth.forms.fault.code'
}

/** Nobody has to have one. */
export function checkUsername(username: string): FormFault {
  if (!username) return undefined
  if (username.length < 3 || username.length > 50) return 'dashboard.auth.forms.fault.usernameLength'
  return /^[a-zA-Z0-9_\u4e00-\u9fa5]+$/.test(username) ? undefined : 'dashboard.auth.forms.fault.usernameCharacters'
}

export function checkNewPassword(password: string): FormFault {
  if (password.length < 6 || password.length > 50) return 'dashboard.auth.forms.fault.passwordLength'
  return hasLetter(password) && hasDigit(password) ? undefined : 'dashboard.auth.forms.fault.passwordCharacters'
}

export function checkConfirmation(password: string, confirmation: string): FormFault {
  return password === confirmation ? undefined : 'dashboard.auth.forms.fault.passwordMismatch'
}

export function hasLetter(password: string): boolean {
  return /[a-zA-Z]/.test(password)
}

export function hasDigit(password: string): boolean {
  return /[0-9]/.test(password)
}
