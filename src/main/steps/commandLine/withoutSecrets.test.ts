import { expect, test } from 'vitest'
import { withoutSecrets } from './withoutSecrets'

test.each([
  ['git push https://ann:s3cret@git.example/a.git main', 'git push https://git.example/a.git main'],
  [
    `curl -H "Authorization: Bearer s3cret" https://a.example`,
    'curl -H "Authorization: …" https://a.example',
  ],
  [`curl -H 'X-Api-Key: s3cret' -u ann:s3cret a.example`, "curl -H 'X-Api-Key: …' -u ann:… a.example"],
  ['PGPASSWORD="s3cret word" psql shop && rm a', 'PGPASSWORD=… psql shop && rm a'],
  [`deploy --auth-token s3cret --api-key=s3cret --to shop`, 'deploy --auth-token … --api-key=… --to shop'],
  [`curl -d '{"client_secret": "s3cret", "a": 1}' b`, `curl -d '{"client_secret": …, "a": 1}' b`],
  ['read -p "Password: " it; rm -rf "build"', 'read -p "Password: " it; rm -rf "build"'],
  ['echo "New token:"; rm -rf "build"', 'echo "New token:"; rm -rf "build"'],
  ['grep authorization: log && rm -rf build', 'grep authorization: … && rm -rf build'],
  ['rm -rf build && git rm tokens.md', 'rm -rf build && git rm tokens.md'],
])('%s is kept as %s', (line, kept) => expect(withoutSecrets(line)).toBe(kept))
