/** The paper that a person prints on, which their region decides. */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/** Upright, in inches. */
export type Paper = { readonly width: number; readonly height: number }

const A4: Paper = { width: 210 / 25.4, height: 297 / 25.4 }
const LETTER: Paper = { width: 8.5, height: 11 }

const WITH_LETTER = new Set('BZ CA CL CO CR GT MX NI PA PH PR SV US VE'.split(' '))

export const personsPaper = async (): Promise<Paper> => paperIn(await personsLocale())

/** By a locale as systems write it, such as "en_US.UTF-8". A region may be set apart from the language: "en_US@rg=dezzzz". */
export const paperIn = (locale: string): Paper => {
  const [, region = ''] = /@.*\brg=([a-z]{2})/i.exec(locale) ?? /[_-]([a-z]{2})(?![a-z])/i.exec(locale) ?? []
  return WITH_LETTER.has(region.toUpperCase()) ? LETTER : A4
}

const personsLocale = async (): Promise<string> => {
  const { LC_ALL, LC_PAPER, LANG } = process.env
  if (process.platform === 'linux') return LC_ALL || LC_PAPER || LANG || ''
  const byLanguage = Intl.DateTimeFormat().resolvedOptions().locale
  if (process.platform !== 'darwin') return byLanguage
  // An app that isn't started from a terminal has no locale there.
  const asked = promisify(execFile)('/usr/bin/defaults', ['read', '-g', 'AppleLocale'])
  return asked.then(
    ({ stdout }) => stdout.trim(),
    () => byLanguage,
  )
}
