/** The commands of well-known services that put something online, pay for something or show stored sign-ins. */
import type { RiskFinding } from '../scene'

/** The finding for what a program is told to do, by its arguments that aren't options. */
export const serviceActionRisk = (
  program: string,
  args: readonly string[],
  plain: readonly string[],
): RiskFinding | undefined => {
  if (args.some(arg => /^--(?:dry-?run|help|version|endpoint-url)\b|^-[hvV]$/.test(arg))) return undefined
  const action = plain.slice(0, 4).join(' ')
  const row = ACTIONS.find(([, programs, actions]) => programs.test(program) && actions.test(action))
  if (!row) return undefined
  const [risk] = row
  const target =
    risk === 'send' ? (PLACES.find(([programs]) => programs.test(program))?.[1] ?? program) : program
  return { risk, target: /^(?:docker|podman|helm)$/.test(program) ? registryOf(plain) : target }
}

/** Where programs put what they publish. The others bear the name of their service. */
const PLACES: readonly (readonly [programs: RegExp, place: string])[] = [
  [/^(?:npm|pnpm|yarn|bun|lerna)$/, 'npm'],
  [/^(?:poetry|uv|hatch|flit|twine)$/, 'PyPI'],
  [/^cargo$/, 'crates.io'],
  [/^gem$/, 'RubyGems'],
]

/** The host that an image goes to, as in "ghcr.io/ann/shop:2" or "oci://charts.example/ann". */
const registryOf = (plain: readonly string[]): string => {
  const [host = '', ...path] = (plain.at(-1) ?? '').replace(/^oci:\/\//, '').split('/')
  return path.length && /[.:]/.test(host) ? host : 'docker.io'
}

const ACTIONS: readonly (readonly [risk: RiskFinding['risk'], programs: RegExp, actions: RegExp])[] = [
  // Their stores are closed to agents, and these read them out.
  ['signin', /^gh$/, /^auth token\b/],
  ['signin', /^git-credential(?:-|$)/, /^(?:get|fill)$/],
  ['signin', /^security$/, /^(?:dump-keychain|export)\b/],
  ['signin', /^secret-tool$/, /^(?:lookup|search)\b/],
  ['signin', /^op$/, /^(?:read|inject|signin|(?:item|document) get)\b/],
  ['signin', /^bw$/, /^(?:get|export|unlock)\b/],
  ['signin', /^pass$/, /^(?!(?:ls|list|find|grep|git|init|version|help)\b)(?:show )?\S+$/],
  ['signin', /^keyring$/, /^get\b/],
  ['signin', /^az$/, /^account get-access-token\b/],
  ['signin', /^heroku$/, /^auth:token\b/],

  // It runs with every command from then on.
  ['install', /^yarn$/, /^plugin import https?:/],

  [
    'spend',
    /^stripe$/,
    /^(?:charges|payment_intents|invoices|subscriptions|payouts|transfers|refunds) (?!list|retrieve)/,
  ],
  ['spend', /^(?:terraform|tofu)$/, /^apply\b/],
  ['spend', /^pulumi$/, /^up\b/],
  [
    'spend',
    /^aws$/,
    /^ec2 (?:run-instances|request-spot|purchase-)|^\S+ (?:purchase-|register-domain|create-(?:db-instance|cluster|stack)\b)/,
  ],
  ['spend', /^gcloud$/, /^(?:compute instances|container clusters|sql instances) create\b/],
  ['spend', /^az$/, /^(?:vm|aks|sql server) create\b/],
  ['spend', /^doctl$/, /^(?:compute droplet|kubernetes cluster|databases) create\b/],
  ['spend', /^vercel$/, /^domains buy\b/],

  ['send', /^(?:npm|pnpm|yarn|bun|cargo|poetry|uv|hatch|flit|lerna)$/, /^(?:npm )?publish\b/],
  // What is published, and who may publish it.
  [
    'send',
    /^(?:npm|pnpm|yarn|bun)$/,
    /^(?:npm )?(?:unpublish|deprecate|trust|(?:owner|access|team|org|hook|token|(?:dist-)?tags?) (?!ls\b|list|get))\b/,
  ],
  ['send', /^cargo$/, /^(?:owner|yank)\b/],
  ['send', /^gem$/, /^(?:owner|yank)\b/],
  ['send', /^(?:gem|hg)$/, /^push\b/],
  ['send', /^jj$/, /^git push\b/],
  ['send', /^twine$/, /^upload\b/],
  ['send', /^(?:docker|podman|helm)$/, /^(?:image |compose )?push\b(?! (?:localhost|127\.))/],
  ['send', /^(?:vercel|netlify|firebase|wrangler|fly|flyctl|surge)$/, /^(?:pages )?(?:deploy|publish)\b/],
  ['send', /^(?:vercel|surge)$/, /^(?:[./].*)?$/],
  ['send', /^rclone$/, /^(?:copy|copyto|copyurl|move|moveto|sync|bisync|rcat)\b.* :?[\w-]+(?::|,\w+[=:])/],
  ['send', /^(?:gsutil|gcloud|s3cmd)$/, /^(?:storage )?(?:cp|mv|rsync|put|sync)\b.* (?:gs|s3):\/\//],
  ['send', /^az$/, /^storage (?:blob|file) upload/],
  ['send', /^aws$/, /^s3api put-object\b|^secretsmanager (?:create|put)-secret/],
  ['send', /^(?:croc|wormhole)$/, /^send\b/],
  // These let anybody on the web in.
  ['send', /^ngrok$/, /^(?:http|tcp|tls|start)\b/],
  ['send', /^cloudflared$/, /^tunnel\b(?! (?:list|info|login|delete))/],
  ['send', /^tailscale$/, /^funnel\b/],
  ['send', /^(?:lt|localtunnel)$/, /^/],
]
