/** On the window: a screen needs so much room that the navigation should be a rail for as long as it is shown. */
export const MINI_SIDEBAR_WANTED = 'quillstead:force-mini-sidebar'
