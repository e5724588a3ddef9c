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
  ['curl -u sk_live_0123456789abcdefXYZ: a.example', 'curl -u sk_live_…: a.example'],
  [
    'gh auth login <<< ghp_0123456789abcdefXYZ && npm_config_audit=0 npm ci',
    'gh auth login <<< ghp_… && npm_config_audit=0 npm ci',
  ],
])('%s is kept as %s', (line, kept) => expect(withoutSecrets(line)).toBe(kept))
