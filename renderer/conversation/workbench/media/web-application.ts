/** Whether a result of the agent is an application that runs in a page. */
export function isWebApplication(kind = '', mediaType = ''): boolean {
  return (
    kind.trim().toLowerCase() === 'application' || mediaType.trim().toLowerCase().includes('quillstead.web-application')
  )
}
