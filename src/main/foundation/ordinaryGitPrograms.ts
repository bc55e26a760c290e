// What users and their tools write into the settings and hooks of a single repository. Nobody needs to be asked about these.

const COMMANDS: readonly RegExp[] = [
  /^(?:cat|:|less(?: -\w+)*|vim?|nano|emacs|code --wait)$/,
  /^git-lfs (?:clean|smudge|filter-process)(?: --skip)?(?: -- %f)?$/,
  /^ssh(?: -i ?[\w.~/@-]+| -o IdentitiesOnly=yes| -F \/dev\/null)*$/,
  /^(?:\/usr\/(?:local\/)?bin\/)?(?:gpg2?|gpgsm|ssh-keygen)$/,
  /^(?:cache|store|osxkeychain|wincred|manager(?:-core)?|libsecret|!(?:\/usr\/(?:local\/)?bin\/)?gh auth git-credential)$/,
  /^"?(?:\/usr\/(?:local\/)?bin\/)?git-crypt"? (?:clean|smudge|diff)$/,
  /^git[- ]annex (?:smudge|filter-process)(?: --clean)?(?: -- %f)?$/,
  /^never$/,
]

export const isOrdinaryGitCommand = (command: string): boolean => COMMANDS.some((one) => one.test(command))

/** As git-lfs writes it. Between its quotes nothing can be run. */
const LFS_HOOK =
  /^#!\/bin\/sh\n(?:command -v git-lfs >\/dev\/null 2>&1 \|\| \{ (?:printf >&2 "\\n%s\\n\\n" |echo >&2 )"(?:\\n|[^"$`\\\n])*"; exit 2; \}\n)?git lfs [a-z-]+ "\$@"\n?$/

export const isOrdinaryHook = (text: string): boolean => text.length < 2000 && LFS_HOOK.test(text)

/** Starts the hook of the same name that the user has written. */
const HUSKY_WRAPPER = /^#!\/usr\/bin\/env sh\n\. "(?:\$\(dirname "\$0"\)|\$\{0%\/\*\})\/h"\n?$/

export const isHuskyWrapper = (text: string): boolean => text.length < 200 && HUSKY_WRAPPER.test(text)
