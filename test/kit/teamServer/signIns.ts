/**
 * What the vendor's packages leave to the hosted service: a confirmation link that ends with a code, and Google's page.
 * Both end as a real sign-in would, with a code that only the program which began it can exchange.
 */
import type { EmailMessage } from '@supabase/lite'
import { randomUUID } from 'node:crypto'
import type { Database } from './database'

/** People with such an address must open the link in their mail first; all others are signed in at once. */
export const CONFIRMED_BY_MAIL = '@confirm.test'

/** What the program that began a sign-in will have to prove, by the person's address. */
const challenges = new Map<string, string>()

type SignUp = { readonly email?: string; readonly code_challenge?: string | null }

export const noteSignUp = ({ email, code_challenge: challenge }: SignUp): void => {
  if (email && challenge) challenges.set(email, challenge)
}

/** Mails wait where a test can read them. */
export const keepMail = async ({ sql }: Database, { to, text = '' }: EmailMessage): Promise<void> => {
  const link = /https?:\S+/.exec(text)?.[0]
  console.error(`Mail for ${to}: ${link}`)
  await sql.query('insert into kit.mails values ($1, $2)', [to, link])
}

/** The address that the person's browser is sent to after a link that was good. */
export const withCode = async (database: Database, location: string): Promise<string> => {
  const url = new URL(location)
  const token = new URLSearchParams(url.hash.slice(1)).get('access_token')
  if (!token) return location
  const { sub, email } = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString())
  url.hash = ''
  return addCode(database, url, sub, challenges.get(email))
}

/** Google's page, on which someone new agrees at once. */
export const agreeAtGoogle = async (
  database: Database,
  asked: URLSearchParams,
  signUp: (email: string) => Promise<string>,
): Promise<string> => {
  const id = await signUp(`${randomUUID()}@google.test`)
  const back = new URL(asked.get('redirect_to') ?? '')
  return addCode(database, back, id, asked.get('code_challenge') ?? undefined)
}

const addCode = async (
  { sql }: Database,
  url: URL,
  userId: string,
  challenge: string | undefined,
): Promise<string> => {
  const code = randomUUID()
  await sql.query(
    `insert into auth.flow_state
       (id, user_id, auth_code, authentication_method, code_challenge_method, code_challenge, provider_type)
     values (gen_random_uuid(), $1, $2, 'oauth', 's256', $3, 'email')`,
    [userId, code, challenge],
  )
  url.searchParams.set('code', code)
  return url.href
}
