import { Refusal } from '../reply.ts'

/** The rules that the forms of the application check too. Each throws the refusal that tells the user which it is. */

/** Answers the address as accounts are known by. */
export function checkEmail(value: string): string {
  const email = value.trim().toLowerCase()
  if (email.length > 254 || !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) throw new Refusal('email_invalid')
  return email
}

export function checkUsername(value: string): string {
  const username = value.trim()
  if (username.length < MIN_USERNAME || username.length > MAX_USERNAME) throw new Refusal('username_length')
  if (FOREIGN_TO_USERNAMES.test(username)) throw new Refusal('username_characters')
  return username
}

export function checkNewPassword(password: string, confirmation: string): void {
  if (password.length < 6 || password.length > 50) throw new Refusal('password_length')
  if (!/[a-z]/i.test(password) || !/\d/.test(password)) throw new Refusal('password_characters')
  if (password !== confirmation) throw new Refusal('password_mismatch')
}

/** For an account whose user has not chosen a name. */
export function usernameFor(email: string): string {
  const name = email.split('@', 1)[0]!.replace(new RegExp(FOREIGN_TO_USERNAMES, 'g'), '_')
  return (name.length < MIN_USERNAME ? `${name}_user` : name).slice(0, MAX_USERNAME)
}

const MIN_USERNAME = 3
const MAX_USERNAME = 50
const FOREIGN_TO_USERNAMES = /[^a-zA-Z0-9_\u4e00-\u9fa5]/
