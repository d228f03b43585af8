/*
 * Checks entries of the profile form before anything is sent. Each check returns the message key
 * of the first fault it meets, or undefined when the entry may pass, so the order of the tests
 * decides what the user reads.
 */
import { hasDigit, hasLetter } from '../../../shell/sign-in/form-rules.ts'
import type { PasswordChange } from '../../../shell/session/auth-api.ts'
import type { MessageKey } from '../../../shell/text/translate.ts'

/** What is wrong with an entry, as the key of the text that says so. */
type ProfileFault = Extract<MessageKey, `desktop.settings.account.profile.feedback.${string}`> | undefined

/**
 * 5,242,880 bytes; a file of exactly this size still passes.
 */
export const MAX_AVATAR_BYTES = 5 * 1024 * 1024

export function checkAvatar({ type, size }: Pick<File, 'type' | 'size'>): ProfileFault {
  if (!type.startsWith('image/')) return 'desktop.settings.account.profile.feedback.imageOnly'
  return size > MAX_AVATAR_BYTES ? 'desktop.settings.account.profile.feedback.imageTooLarge' : undefined
}

/** Without blanks around it. */
export function checkProfileName(username: string): ProfileFault {
  // Both ends are allowed, 3 and 50. Nothing is trimmed here, so the caller has to do it, or a
  // blank at the edge fails the pattern below.
  if (username.length < 3 || username.length > 50) return 'desktop.settings.account.profile.feedback.usernameLength'
  const isPlain = /^[a-zA-Z0-9_\u4e00-\u9fa5]+$/.test(username)
  return isPlain ? undefined : 'desktop.settings.account.profile.feedback.usernameCharacters'
}

export function checkPasswordChange(draft: PasswordChange, hasPassword: boolean): ProfileFault {
  const { old_password, new_password, new_password_confirm } = draft
  if (hasPassword && !old_password) return 'desktop.settings.account.profile.feedback.currentPasswordRequired'
  if (new_password.length < 6 || !hasLetter(new_password) || !hasDigit(new_password)) {
    return 'desktop.settings.account.profile.feedback.passwordInvalid'
  }
  const isRepeated = new_password === new_password_confirm
  return isRepeated ? undefined : 'desktop.settings.account.profile.feedback.passwordMismatch'
}
