/** What of a folder becomes part of a tree. Paths are seen from the folder, with slashes. */
export interface FolderChoice {
  /** With all beneath them. */
  excluded: readonly string[]
  /** Those that would be left out by default. */
  included: readonly string[]
}

/** Large, and made anew by programs. Whoever wants one of them gets all that lies in it. */
const BULK = /^(\.git|node_modules|\.quillstead)$/i
/** Each must be wanted by its own name. */
const SECRET = new RegExp(
  [
    /^\.env/,
    /^\.(ssh|gnupg|aws|azure|kube|docker)$/,
    /^\.(npmrc|yarnrc|netrc|pgpass|pypirc|htpasswd|git-credentials)$/,
    /^_netrc$/,
    /^id_(rsa|dsa|ecdsa|ed25519)(_sk)?$/,
    /^(credentials?|secrets?|service[-_]account.*)(\.(json|ya?ml|toml|ini|txt))?$/,
    /\.(pem|key|p12|pfx|p8|ppk|jks|keystore|kdbx?|asc|gpg)$/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
)

export type Standing = 'part' | 'excluded' | 'left_out'

/** Tells how a path stands whose folder is part of the tree. Without a choice everything is. */
export function folderRule(choice: FolderChoice | undefined): (path: string) => Standing {
  if (!choice) return () => 'part'
  const excluded = new Set(choice.excluded)
  const included = new Set(choice.included)
  return (path) => {
    if (excluded.has(path)) return 'excluded'
    const name = path.slice(path.lastIndexOf('/') + 1)
    if (included.has(path)) return 'part'
    if (SECRET.test(name)) return 'left_out'
    return BULK.test(name) && !isBelow(path, included) ? 'left_out' : 'part'
  }
}

function isBelow(path: string, folders: ReadonlySet<string>): boolean {
  for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1)) {
    if (folders.has(path.slice(0, end))) return true
  }
  return false
}
