/** Who sends a request, and what the database lets them do. */
import type { PGlite } from '@supabase/lite/pglite'
import { jwtVerify } from 'jose'
import type { Database } from './database'

type Transaction = Parameters<Parameters<PGlite['transaction']>[0]>[0]

export type User = { readonly role: string; readonly id: string }

const SIGNED_OUT: User = { role: 'anon', id: '' }

/** Without a sign-in the library sends the server's key, which is no token. */
export const userOf = async (token: string | undefined, secret: Uint8Array): Promise<User> => {
  if (!token?.includes('.')) return SIGNED_OUT
  const { payload } = await jwtVerify(token, secret)
  return { role: 'authenticated', id: payload.sub ?? '' }
}

/** Looks at the database with a user's eyes, and leaves it as it was. */
export const asUser = (
  { sql }: Database,
  user: User,
  look: (sql: Transaction, become: () => Promise<unknown>) => Promise<boolean>,
): Promise<boolean> =>
  sql.transaction(async inside => {
    const become = (): Promise<unknown> =>
      inside.query(
        "select set_config('role', $1, true), set_config('request.jwt.claim.sub', $2, true), set_config('request.jwt.claim.role', $1, true)",
        [user.role, user.id],
      )
    const seen = await look(inside, become)
    await inside.rollback()
    return seen
  })
