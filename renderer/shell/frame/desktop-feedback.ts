import { createFeedbackHost } from '../feedback/feedback-host.ts'

/** What the page's windows-wide feedback consists of. `DesktopFeedbackHost` shows it. */
export const desktopFeedbackHost = createFeedbackHost()
