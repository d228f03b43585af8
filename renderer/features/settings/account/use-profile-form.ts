/*
 * Holds the drafts behind the profile and password forms and carries them to the account. An
 * avatar is checked, drawn small and put into the profile draft; it reaches the service when the
 * profile is saved. Saving and changing the password follow one path: ignore a second call while
 * the first is running, refuse a faulty entry with a toast, send, then tell the outcome. The busy
 * flags are reset in finally blocks, so a failure doesn't leave the form locked.
 */
import { reactive, ref } from 'vue'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { authApi, type PasswordChange } from '../../../shell/session/auth-api.ts'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { translate, type MessageKey } from '../../../shell/text/translate.ts'
import { failureText } from '../tell-failure.ts'
import { drawAvatarPicture } from './avatar-picture.ts'
import { checkAvatar, checkPasswordChange, checkProfileName } from './profile-rules.ts'

const source = 'SettingsProfileForm'

/** What the user changes about themselves. What they have typed stays when it can't be saved. */
export function useProfileForm(onSaved: () => void) {
  const auth = useAuthStore()
  const logger = getLogger(source)

  // Copied once, when the form is made. Typing changes this draft and not the signed-in user, who
  // is updated only after a save.
  const profile = reactive({
    username: auth.user?.username ?? '',
    full_name: auth.user?.full_name ?? '',
    email: auth.user?.email ?? '',
    bio: auth.user?.bio ?? '',
    avatar_url: auth.user?.avatar_url ?? '',
  })
  const password = reactive<PasswordChange>({ old_password: '', new_password: '', new_password_confirm: '' })
  const isDrawing = ref(false)
  const isSaving = ref(false)
  const isChangingPassword = ref(false)

  /** Tells what is wrong, if anything. */
  function refuse(fault: MessageKey | undefined): boolean {
    // Callers stop on true, and the user has been told by then.
    if (fault) complain(translate(fault))
    return fault !== undefined
  }

  function complain(content: string) {
    clientFeedback.toast({ level: 'error', content, source })
  }

  async function chooseAvatar(file: File | undefined) {
    if (!file || refuse(checkAvatar(file))) return
    isDrawing.value = true
    try {
      profile.avatar_url = await drawAvatarPicture(file)
      clientFeedback.success(translate('desktop.settings.account.profile.feedback.avatarUploaded'), { source })
    } catch (error) {
      logger.error('Failed to upload avatar', error)
      complain(translate('desktop.settings.account.profile.feedback.avatarFailed'))
    } finally {
      isDrawing.value = false
    }
  }

  async function saveProfile() {
    const username = profile.username.trim()
    // Checks the trimmed name, which is also what gets sent: ' ann ' passes as 'ann'.
    if (isSaving.value || refuse(checkProfileName(username))) return
    // Remembered before the request, to be compared with whoever is signed in when the answer
    // arrives.
    const account = auth.user?.id
    isSaving.value = true
    try {
      // The email is part of the draft but isn't sent.
      const { full_name, bio, avatar_url } = profile
      const saved = await authApi.updateProfile({ username, full_name, bio, avatar_url })
      // Another window may have signed somebody else in.
      if (saved && auth.user?.id === account) auth.updateUser(saved)
      clientFeedback.success(translate('desktop.settings.account.profile.feedback.saved'), { source })
      onSaved()
    } catch (error) {
      logger.error('Failed to save user profile', error)
      complain(translate('desktop.settings.account.profile.feedback.saveFailed'))
    } finally {
      isSaving.value = false
    }
  }

  async function changePassword() {
    // Read once, so that the check and the choice of request below agree even if the store changes
    // during the wait.
    const { hasPassword } = auth
    if (isChangingPassword.value || refuse(checkPasswordChange(password, hasPassword))) return
    isChangingPassword.value = true
    try {
      const { new_password, new_password_confirm } = password
      // An account without a password has no old one to prove, so it sets its first password
      // through the store.
      if (hasPassword) await authApi.changePassword({ ...password })
      else await auth.initializePassword({ new_password, new_password_confirm })
      // Emptied in place, because the form holds this reactive object. It happens after success
      // alone; a failed attempt keeps what was typed.
      Object.assign(password, { old_password: '', new_password: '', new_password_confirm: '' })
      clientFeedback.success(translate('desktop.settings.account.profile.feedback.passwordChanged'), { source })
    } catch (error) {
      logger.error('Failed to change password', error)
      complain(failureText(error, translate('desktop.settings.account.profile.feedback.passwordFailed')))
    } finally {
      isChangingPassword.value = false
    }
  }

  return { profile, password, isDrawing, isSaving, isChangingPassword, chooseAvatar, saveProfile, changePassword }
}
