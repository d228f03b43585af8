/**
 * What the system says when it can't do something with a file, in words for people. Undefined for other failures. Pages
 * find their own words for each by the texts of `deviceFailures`.
 */
export function wordSystemFailure(error: Error): string | undefined {
  const { code = '', path } = error as NodeJS.ErrnoException
  const words = WORDS[code]
  return words && path ? `${words}: ${path}` : words
}

const WORDS: Partial<Record<string, string>> = {
  ENOENT: 'There is no such file or folder',
  EACCES: 'The system doesn’t allow access',
  EPERM: 'The system doesn’t allow this',
  EISDIR: 'This is a folder',
  ENOTDIR: 'This is no folder',
  EEXIST: 'This exists already',
  ENOTEMPTY: 'This folder isn’t empty',
  EROFS: 'Nothing can be written there',
  ENOSPC: 'The disk is full',
}
