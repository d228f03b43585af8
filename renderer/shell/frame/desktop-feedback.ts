import { createFeedbackHost } from '../feedback/feedback-host.ts'

/** The toasts, questions and banners of the page, which `DesktopFeedbackHost` shows. */
export const desktopFeedbackHost = createFeedbackHost()
