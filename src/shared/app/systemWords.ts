/** The words that differ by system, for texts and prompts alike: `a folder on your ${SYSTEM.computer}`. */

const ON_MACOS = {
  computer: 'Mac',
  fileManager: 'Finder',
  keychain: 'macOS keychain',
  /** After "your". */
  ownKeychain: "Mac's Keychain",
}

const ELSEWHERE: typeof ON_MACOS = {
  computer: 'computer',
  fileManager: 'the file manager',
  keychain: 'system keychain',
  ownKeychain: 'system keychain',
}

/** The build says which system it is for. Code that runs unbuilt, as in tests, has the words of elsewhere. */
export const ON_MAC = import.meta.env?.VITE_SYSTEM === 'darwin'

export const SYSTEM: Readonly<typeof ON_MACOS> = ON_MAC ? ON_MACOS : ELSEWHERE
