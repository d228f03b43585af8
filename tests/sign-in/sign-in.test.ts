/*
 * Drives the sign-in screens in a browser against a cloud service that runs in the test's own
 * process. One page, one service and one temporary folder serve all tests, so accounts outlive the
 * test that made them, and each test signs in with addresses of its own. The page's API requests
 * go through askCloud to the service, and the mails that the service would send end in a variable,
 * from which the tests type the code. Two more variables cut the service off and move its clock.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Page, Route } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { createCloud, type Cloud } from '../../platform/cloud/server.ts'
import { accessibilityFaults } from '../kit-gallery/accessibility-faults.ts'
import { showNext, startGallery, type Gallery } from '../kit-gallery/open-gallery.ts'

let gallery: Gallery
let cloud: Cloud
let folder: string
/**
 * The code of the latest mail. A new mail overwrites it, so read it after the page shows that the
 * code has been sent, not before.
 */
let code = ''
let isAway = false
/**
 * Moves the clock of the service alone; the browser keeps the real time. It is never set back, so
 * time doesn't run backwards for the service between tests.
 */
let minutesPassed = 0
let page: Page

beforeAll(async () => {
  gallery = await startGallery(path.join(import.meta.dirname, 'page'))
  folder = await mkdtemp(path.join(tmpdir(), 'quillstead-sign-in-'))
  cloud = await createCloud({
    dir: folder,
    pageOrigins: [],
    version: '1.2.3',
    // Reads minutesPassed at each call, so a raised count holds at once: with 2 the service is
    // 120,000 ms ahead.
    now: () => Date.now() + minutesPassed * 60_000,
    deliver: (mail) => void (code = mail.code),
    log: console,
  })
  page = await gallery.open('', { viewport: { width: 1040, height: 720 }, reducedMotion: 'reduce' })
  // Requests sent before this line don't pass through askCloud.
  await page.route('**/api/**', askCloud)
})
afterEach(() => {
  isAway = false
  // The service sends few codes a minute.
  minutesPassed++
})
afterAll(async () => {
  await gallery.close()
  await cloud.close()
  await rm(folder, { recursive: true, force: true })
})

/** Asks the real service, but for a page that comes from elsewhere. */
async function askCloud(route: Route) {
  // The page sees a network failure here, not an answer with an error status.
  if (isAway) return route.abort('connectionrefused')
  const request = route.request()
  const { pathname } = new URL(request.url())
  // The service is created with an empty list of page origins, so the browser's origin header is
  // left out.
  const { origin: _, ...headers } = request.headers()
  // Only the path goes along; a query in the request's address is dropped.
  const url = `http://127.0.0.1:${cloud.port}${pathname}`
  const response = await fetch(url, { method: request.method(), headers, body: request.postData() })
  // The answer must have a JSON body, whatever its status: an empty one makes json() throw, and
  // the page's request is not fulfilled.
  await route.fulfill({ status: response.status, json: await response.json() })
}

const open = (address: string) => showNext(page, address)

/**
 * Types into whatever has the focus, then presses the keys in their order. Callers must know where
 * the focus is, which is why many of them poll focusedLabel first.
 */
async function type(text: string, ...keys: string[]) {
  await page.keyboard.type(text)
  for (const key of keys) await page.keyboard.press(key)
}

/** Signs in by an e-mail code, all by keyboard. */
async function signInByCode(email: string) {
  // The form may still be loading, and keys typed before its field has the focus would be lost.
  // The patterns match both languages.
  await expect.poll(() => focusedLabel()).toMatch(/Email|邮箱/)
  await type(email, 'Enter')
  await expect.poll(() => focusedLabel()).toMatch(/Sign-in code|验证码/)
  // The code is read here, after the code field has got the focus. Read at the top of the
  // function, it would be that of an earlier mail.
  await type(code, 'Enter')
  await page.getByRole('heading', { name: 'Home' }).waitFor()
}

/**
 * Names the focused element by its first label, else by its aria-label, else by its text. An empty
 * name counts as none, since || passes over it. When nothing has the focus, the browser reports
 * the body, and its whole text comes back.
 */
function focusedLabel(): Promise<string> {
  return page.evaluate(() => {
    const focused = document.activeElement
    const labels = focused instanceof HTMLInputElement ? [...(focused.labels ?? [])] : []
    return labels[0]?.textContent?.trim() || focused?.ariaLabel || focused?.textContent?.trim() || ''
  })
}

/** Where these elements begin, each place once. */
function leftEdges(selector: string): Promise<number[]> {
  // The set drops equal positions, so a length of 1 means that the elements line up exactly. A
  // selector that finds nothing gives an empty list, which fails such a check too.
  return page
    .locator(selector)
    .evaluateAll((elements) => [...new Set(elements.map((element) => element.getBoundingClientRect().left))])
}

async function faults(): Promise<string[]> {
  // Waits until the page is at rest. allSettled is needed because the promise of a cancelled
  // animation rejects. An animation that repeats without end would keep this waiting.
  await page.evaluate(() => Promise.allSettled(document.getAnimations().map((animation) => animation.finished)))
  // The account's button is named by what it opens and by the user, not by the address that it shows as well.
  return accessibilityFaults(page, { except: ['label-content-name-mismatch'] })
}

async function overflows(): Promise<boolean> {
  return page.evaluate(() =>
    [...document.querySelectorAll('*')].some((element) => {
      // Counts elements that scroll on demand and have more content than height. Those with
      // overflow 'scroll' or 'hidden' are not looked at.
      const { overflowY } = getComputedStyle(element)
      return overflowY === 'auto' && element.scrollHeight > element.clientHeight
    }),
  )
}

test.each(['lang=en', 'lang=zh'])(
  'every form is open to everybody and fits into the smallest window: %s',
  async (query) => {
    await open(`/auth?${query}`)
    const links = () => page.locator('.auth__entry form p button')
    const states = { start: await faults() }
    // The last link leads to the registration, and the last link there leads back. The first link
    // of the start form then opens the password form. A new or reordered link in a form changes
    // this path.
    await links().last().click()
    Object.assign(states, { register: await faults(), overflows: await overflows() })
    await links().last().click()
    await links().first().click()
    Object.assign(states, { password: await faults() })
    await page.locator('.auth-start__forgot').click()
    Object.assign(states, { reset: await faults() })
    await links().last().click()
    await page.getByRole('textbox').fill(`${query.replaceAll(/\W/g, '')}@mail.test`)
    await page.keyboard.press('Enter')
    await page.locator('[autocomplete="one-time-code"]').waitFor()
    Object.assign(states, { code: await faults() })
    // All findings are compared at once, so a failure shows the state of every form and not just
    // of the first bad one.
    expect(states).toEqual({ start: [], register: [], overflows: false, password: [], reset: [], code: [] })
  },
)

test('a code makes an account, which then gets a password, all by keyboard', async () => {
  await open('/auth')
  await signInByCode('ann@mail.test')

  // From the link before it, Tab reaches the account's button, and the focus alone opens the card.
  await page.getByRole('link', { name: 'First' }).focus()
  await page.keyboard.press('Tab')
  const card = page.getByRole('dialog', { name: 'User profile' })
  await card.waitFor()
  expect(await faults()).toEqual([])
  // The name must begin at the same place in the button and in the card.
  expect(await leftEdges('.account__trigger .account__name, .account-card strong')).toHaveLength(1)
  await page.keyboard.press('Escape')
  await card.waitFor({ state: 'detached' })
  // Escape closes the card but leaves the focus on the button, so that Enter can open it again.
  expect(await focusedLabel()).toContain('ann')
  await page.keyboard.press('Enter')
  await card.waitFor()
  await page.keyboard.press('Tab')
  expect(await focusedLabel()).toBe('Add a sign-in password')
  await page.keyboard.press('Enter')

  await expect.poll(focusedLabel).toBe('Password')
  const save = page.getByRole('button', { name: 'Save password and continue' })
  // Two tabs lead from the password to its repetition. Both then hold abcdef, which match but lack
  // a digit, so saving stays disabled.
  await type('abcdef', 'Tab', 'Tab')
  await type('abcdef')
  expect(await save.isDisabled()).toBe(true)
  // The 1 completes the repetition to abcdef1. Going back by keyboard selects the old password, so
  // the next typing replaces abcdef instead of adding to it.
  await type('1', 'Shift+Tab', 'Shift+Tab')
  await type('abcdef1')
  expect(await faults()).toEqual([])
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Home' }).waitFor()

  await signOut()
  await page.getByRole('button', { name: 'Use a password' }).press('Enter')
  await type('ann@mail.test', 'Tab')
  await type('abcdef2', 'Enter')
  await page.getByText('The email or the password is wrong.').waitFor()
  await page.getByRole('textbox', { name: 'Password' }).fill('abcdef1')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Home' }).waitFor()
  await page.getByRole('button', { name: 'ann' }).hover()
  await card.getByRole('button', { name: 'Log out' }).waitFor()
  // count() doesn't wait. The log-out button has been waited for, so a zero means that the open
  // card lacks the offer, not that the card is still closed.
  expect(await card.getByRole('button', { name: 'Add a sign-in password' }).count()).toBe(0)
})

/** Leaves the question once, which must not bring the card back. */
async function signOut() {
  const card = page.getByRole('dialog', { name: 'User profile' })
  const question = page.getByRole('dialog', { name: 'Log out now?' })
  // The first round cancels and stays signed in, which the second round needs to find the
  // account's button again.
  for (const answer of ['Cancel', 'Log out']) {
    await page.getByRole('button', { name: 'user profile' }).hover()
    await card.getByRole('button', { name: 'Log out' }).click()
    await question.getByRole('button', { name: answer }).press('Enter')
    await question.waitFor({ state: 'detached' })
    expect(await card.count()).toBe(0)
  }
  await page.getByRole('heading', { name: 'Make yourself at home.' }).waitFor()
}

test('registration and reset say what is missing, and do their work', async () => {
  // %3F is an encoded question mark, so the target is /?after, and the address must end so after
  // the registration.
  await open('/auth?lang=zh&redirect=/%3Fafter')
  await page.getByRole('button', { name: '创建账号' }).click()
  const toast = (text: string) => page.getByText(text, { exact: true }).first().waitFor()
  await page.getByRole('button', { name: '获取验证码' }).click()
  await toast('请先输入邮箱')
  await page.getByLabel('邮箱').fill('bob@mail.test')
  await page.getByRole('button', { name: '获取验证码' }).click()
  // The countdown shows that the code was sent. The pattern takes 30 to 69 seconds, which leaves a
  // slow run some time.
  await page.getByRole('button', { name: /^[3-6]\d 秒$/ }).waitFor()

  const submit = page.getByRole('button', { name: '创建账号' })
  // Entries stay in the form, so each round mends or adds one thing and meets the next complaint.
  // The name is checked before the password: 王二 has two characters, 王二 三 has a space, and with 王二三
  // the complaint about the empty password returns. The list reads the code once, when the loop
  // begins.
  for (const [label, entry, fault] of [
    ['验证码', '12345', '验证码必须为 6 位数字'],
    ['验证码', code, '密码长度需为 6-50 位'],
    ['用户昵称（可选）', '王二', '用户昵称长度需为 3-50 个字符'],
    ['用户昵称（可选）', '王二 三', '用户昵称只能包含字母、数字、下划线和中文'],
    ['用户昵称（可选）', '王二三', '密码长度需为 6-50 位'],
    ['密码', 'abcdef', '密码必须同时包含字母和数字'],
    ['密码', 'abcdef1', '两次输入的密码不一致'],
  ] as const) {
    await page.getByLabel(label, { exact: true }).fill(entry)
    await submit.click()
    await toast(fault)
  }
  await page.getByLabel('确认密码').fill('abcdef1')
  // The complaint must go as soon as the passwords match, before the form is sent again.
  await page.getByText('两次输入的密码不一致').waitFor({ state: 'detached' })
  await submit.click()
  await page.getByRole('heading', { name: 'Home' }).waitFor()
  expect(page.url()).toMatch(/\/\?after$/)
  await page.getByText('王二三').first().waitFor()

  await open('/auth')
  await page.getByRole('button', { name: 'Use a password' }).click()
  await page.getByRole('button', { name: 'Forgot password?' }).click()
  await page.getByLabel('Email').fill('bob@mail.test')
  await page.getByRole('button', { name: 'Send code' }).click()
  await page.getByRole('button', { name: /\d s$/ }).waitFor()
  await page.getByLabel('Verification code').fill(code)
  await page.getByLabel('New password', { exact: true }).fill('abcdef2')
  await page.getByLabel('Confirm new password').fill('abcdef2')
  await page.getByRole('button', { name: 'Reset password' }).click()
  await page.getByText('Your password has been changed.').first().waitFor()
  await page.getByRole('heading', { name: 'Reset your password' }).waitFor()
})

test('the address goes along from form to form, and back', async () => {
  await open('/auth')
  const address = page.getByRole('textbox', { name: 'Email' })
  const press = (name: string) => page.getByRole('button', { name }).click()
  await address.fill('fay@mail.test')
  await press('Send sign-in code')
  await page.getByText('Enter the verification code for fay@mail.test.').waitFor()
  await page.reload()
  // Walks from the code form through the start, registration, start and password forms to the
  // reset form. The order matters, as each button exists in the form that the one before has
  // opened.
  for (const way of ['Back to sign-in', 'Create an account', 'Sign in', 'Use a password', 'Forgot password?']) {
    await press(way)
    await expect.poll(() => address.inputValue(), { message: way }).toBe('fay@mail.test')
  }
  // Changed in the last form, the address must also travel back.
  await address.fill('gus@mail.test')
  await press('Back to sign-in')
  await expect.poll(() => address.inputValue()).toBe('gus@mail.test')
})

test('a wrong code moves nothing, is forgiven at the next key, and after several the user gets a new one', async () => {
  await open('/auth')
  await expect.poll(focusedLabel).toBe('Email')
  await type('eve@mail.test', 'Enter')
  await expect.poll(focusedLabel).toBe('Sign-in code')
  const input = page.locator('[autocomplete="one-time-code"]')
  const place = () => input.boundingBox()
  // Measured before any complaint, so that a message which pushes the field aside or resizes it is
  // noticed.
  const calmPlace = await place()
  const complaint = page.getByText('This code is wrong.')
  // Steps 1 to 5 can't hit the right code. The remainder and the padding keep six digits: 999999
  // with step 1 becomes 000000.
  const wrongCode = (step: number) => String((Number(code) + step) % 1_000_000).padStart(6, '0')
  for (let tries = 1; tries < 5; tries++) {
    await input.fill(wrongCode(tries))
    // Filling the field must be enough to remove the complaint. This also makes sure that the next
    // wait sees a new complaint and not the old one. In the first round there is none, and the
    // wait ends at once.
    await complaint.waitFor({ state: 'detached' })
    await page.keyboard.press('Enter')
    await complaint.waitFor()
    expect(await place()).toEqual(calmPlace)
  }
  // The fifth wrong try ends the code, so another message appears and the loop can't include it.
  await input.fill(wrongCode(5))
  await page.keyboard.press('Enter')
  await page.getByText('The code for eve@mail.test no longer holds.').waitFor()
  expect(await faults()).toEqual([])

  // Gives the service a later minute, in which it sends another code. Enter then asks for it, and
  // the code variable holds the new one.
  minutesPassed++
  await page.keyboard.press('Enter')
  await expect.poll(focusedLabel).toBe('Sign-in code')
  await type(code, 'Enter')
  await page.getByRole('heading', { name: 'Home' }).waitFor()
})

test('a service that is away can be asked again, or left', async () => {
  await open('/auth')
  isAway = true
  await page.getByRole('textbox').fill('dan@mail.test')
  await page.keyboard.press('Enter')
  await page.getByText("The service can't be reached at the moment.").waitFor()
  // The focus has to be on Retry, since the next Enter relies on it to repeat the request for the
  // same address.
  expect([await focusedLabel(), await faults()]).toEqual(['Retry', []])
  isAway = false
  await page.keyboard.press('Enter')
  await page.getByText('Enter the verification code for dan@mail.test.').waitFor()
  // The way back needs the service too: while it is away, the button ends at the same message, and
  // once it answers, the button leads to the form.
  isAway = true
  await page.getByRole('button', { name: 'Back to sign-in' }).click()
  await page.getByText("The service can't be reached at the moment.").waitFor()
  isAway = false
  await page.getByRole('button', { name: 'Back to sign-in' }).click()
  await page.getByRole('button', { name: 'Send sign-in code' }).waitFor()
})

test('a reload goes on with the code, and Google says that it is not there', async () => {
  await open('/auth')
  await page.getByRole('button', { name: 'Continue with Google' }).click()
  await page.getByText('Google sign-in is unavailable. Please use email.').waitFor()
  await page.getByRole('textbox').fill('cas@mail.test')
  await page.keyboard.press('Enter')
  await page.getByText('Enter the verification code for cas@mail.test.').waitFor()
  await page.reload()
  await page.getByText('Enter the verification code for cas@mail.test.').waitFor()
  await page.getByRole('button', { name: 'Back to sign-in' }).click()
  await expect.poll(focusedLabel).toBe('Email')
})
