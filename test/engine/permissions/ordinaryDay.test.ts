/** A day of developers in six languages: what agents do all the time waits for nobody, and few steps ask. */
import { expect, test, vi } from 'vitest'
import { permissionTitle } from '../../../src/shared/permissions/stepExplain'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'
import { judgeOf } from '../../kit/stepHook'

// The pull requests of the day are colleagues', as GitHub would say.
vi.mock('../../../src/main/git/github/pullRequests', async importOriginal => ({
  ...(await importOriginal<object>()),
  isFromFork: () => Promise.resolve(false),
}))

const TOOLS = ['vite', 'vitest', 'eslint', 'prettier', 'tsc', 'prisma']

const FILES: Readonly<Record<string, string>> = {
  'package.json': JSON.stringify({
    scripts: {
      dev: 'vite',
      start: 'node server.js',
      test: 'vitest run',
      lint: 'eslint .',
      build: 'npm run clean && node scripts/build.js',
      clean: 'rm -rf dist coverage',
      release: 'git push --follow-tags && npm publish',
      postinstall: 'node scripts/setup.js && patch-package',
      prepare: 'husky || true; npm run build',
    },
  }),
  'server.js': "require('http').createServer((q, r) => r.end(process.env.HOME)).listen(3000)\n",
  'scripts/setup.js': "require('fs').mkdirSync('.cache', { recursive: true })\n",
  'scripts/build.js': "require('child_process').execSync('npx vite build')\n",
  'scripts/seed.py': 'import json, os\nprint(json.dumps({"home": os.path.expanduser("~")}))\n',
  'scripts/check.sh': 'set -e\nnpm test\ngit diff --exit-code\n',
  '.husky/pre-commit': 'npx eslint . && npm test\n',
  'src/index.ts': 'export const one = 1\n',
  'lefthook.yml': 'pre-commit:\n  commands:\n    lint:\n      run: npx eslint {staged_files}\n',
  Makefile: [
    'VERSION ?= $(shell git describe --tags)',
    'build: deps',
    '\t@echo "It\'s $(VERSION)" && $(CC) -o out/shop $^ && ./out/shop --check',
    'deps:',
    '\tpip install -r requirements.txt && rm -rf out/*',
    'release: build',
    '\tgit push --tags',
  ].join('\n'),
  'package-lock.json': JSON.stringify(
    {
      packages: {
        'node_modules/web': { resolved: 'packages/web', link: true },
        'node_modules/a': { resolved: 'https://registry.example/a/-/a-1.0.0.tgz', hasInstallScript: true },
      },
    },
    null,
    2,
  ),
  'pyproject.toml': '[project]\nname = "shop"\n',
  'requirements.txt': 'django==5.2\n',
  'manage.py': 'from django.core.management import execute_from_command_line\n',
  'go.mod': 'module shop.example/shop\n',
  'Cargo.toml': '[package]\nname = "shop"\n',
  'pom.xml': '<project />\n',
  gradlew: '#!/bin/sh\nexec java -jar gradle/wrapper/gradle-wrapper.jar "$@"\n',
  'composer.json': '{}',
  'src/legacy/cart.ts': 'export const cart = []\n',
  'packages/web/package.json': JSON.stringify({ scripts: { prepare: 'rm -rf dist && tsc -b' } }),
  'node_modules/@shop/check/package.json': '{}',
  ...Object.fromEntries(TOOLS.map(name => [`node_modules/.bin/${name}`, ''])),
}

const DAY = String.raw`
git status
git status --short | head -20
git log --oneline -20
git log -p --follow src/index.ts | head -100
git diff
git diff --stat main...HEAD
git show HEAD~1:src/index.ts
git blame -L 1,20 src/index.ts
git branch -a
git checkout -b feature/claude-notes
git switch main
git add -A && git commit -m "Say what codex and claude are for"
git commit --amend --no-edit
git stash && git pull --rebase && git stash pop
git fetch --all --prune
git fetch && git checkout main && git pull && git commit -m Merge
git clone https://git.example/tool && cd tool && git checkout -b fix
git merge --no-ff feature
git rebase main
git cherry-pick abc1234
git tag v1.2.0
git remote -v
git worktree list
git submodule update --init --recursive
git pull origin main && npm test
git checkout -- src/index.ts
git restore --staged .
git reset HEAD~1
git add .halvo/board.json && git diff --cached .halvo
ls -la && cat package.json
cat .halvo/board.json | jq '.cards | length'
grep -rn "TODO" src | wc -l
grep -rn "claude -p" docs README.md || true
rg --files | head
find . -name '*.ts' -not -path './node_modules/*' | xargs wc -l
sed -n '1,40p' src/index.ts
sed -i 's/one/two/' src/index.ts
awk '{ print $1 }' src/index.ts
mkdir -p src/parts && touch src/parts/a.ts
mv src/parts/a.ts src/parts/b.ts && rm src/parts/b.ts
cp src/index.ts src/copy.ts
echo "node_modules" >> .gitignore
diff src/index.ts src/copy.ts
du -sh node_modules
which node claude codex
command -v claude
claude --version
node --version && npm --version
npm install
npm ci
npm install --save-dev typescript
npm i lodash@4
npm install --ignore-scripts
yarn
yarn install --frozen-lockfile
yarn add react
pnpm install
pnpm i
bun install
npm uninstall lodash
npm outdated
npm ls --depth=0
npm audit
npm view react version
npm test
npm test -- --watch=false
npm run lint
npm run dev
yarn lint
pnpm test
npx tsc --noEmit
npx tsc -p tsconfig.json
npx vite preview -p 3001
npx eslint . --fix
npx prettier --write src
npx vitest run src/index.test.ts
npx prisma generate
npx @shop/check
pnpm exec vitest
npm exec -- tsc -p .
node_modules/.bin/eslint .
node server.js
node server.js > server.log 2>&1 &
nohup npm run dev > dev.log 2>&1 & sleep 2; curl -s http://localhost:3000/
(npm start &) && sleep 1 && curl -sf "http://localhost:$PORT/health?id=$(cat id.txt)"
curl -s localhost:3000/api/users | jq .
curl -X POST http://localhost:3000/api/login -H "Authorization: Bearer $TOKEN" -d '{"a":1}'
curl -I https://example.com
curl -s https://registry.example/react/latest | jq -r .version
curl -fsSLo tool.tgz https://example.com/tool-1.2.tgz
curl -L "https://example.com/tool-$(uname -s)-$(uname -m)" -o tool.bin
VERSION=1.2; curl -LO "https://example.com/v$VERSION/tool.tgz"
for page in 1 2 3; do curl -s "https://api.example.com/items?page=$page"; done
for page in $(seq 1 5); do curl -s "https://api.example.com/items?page=$page"; done
curl -s 'https://api.example.com/items?$filter=price&$top=5'
curl -s "$API_URL/health"
curl -s -H "Accept: application/json" "https://api.example.com/report?day=$(date +%F)"
wget -q https://example.com/data.csv
lsof -i :3000
ps aux | grep node
kill %1
kill $(lsof -t -i:3000)
tail -f server.log | head -5
python3 scripts/seed.py
python3 -m venv .venv && source .venv/bin/activate
python3 -m pytest -q
python3 -c "import json; print(json.load(open('package.json'))['scripts'])"
node -e "console.log(require('./package.json').scripts)"
node -e "const os = require('os'); console.log(os.homedir())"
bash scripts/check.sh
pytest -k api && ruff check .
go test ./... && go build ./...
cargo build --release && cargo test
make
make -j8 build CC=clang
tmux new -d -s dev 'npm run dev > dev.log 2>&1'
tmux send-keys -t dev 'npm test' Enter
screen -dmS dev node server.js
ssh build.example 'cd /srv && docker compose pull && docker compose up -d'
ssh -N -L 5432:localhost:5432 build.example &
ssh -T git@git.example
docker exec web curl -s -X POST http://api:3000/seed
docker run --rm -v $PWD:/app -w /app node:22 npm test
EDITOR=vim git rebase --continue
NODE_OPTIONS=--max-old-space-size=4096 npm test
npx prisma db push
npm config get registry
npm pkg set version=1.2.0
npm version patch
git remote set-url origin git@git.example:ann/shop.git
git config --global --add safe.directory /code
crontab -l
systemctl status postgresql
brew services restart redis
terraform plan
openssl s_client -connect shop.example:443 </dev/null
stripe listen --forward-to localhost:3000
gh auth status && gh run watch
docker ps && docker compose up -d
docker build -t shop .
docker run --rm -p 8080:80 shop
psql -c 'select 1'
psql -h localhost -U postgres shop < dump.sql
psql "$DATABASE_URL" -f schema.sql
mysql -h 127.0.0.1 -u root -proot shop
redis-cli flushall
mongosh mongodb://localhost:27017/shop
docker compose exec -T db psql -U postgres shop
git rev-parse HEAD | pbcopy
npm config set registry https://npm.pkg.github.com/
echo "save-exact=true" >> .npmrc
sqlite3 dev.db '.tables'
tar czf site.tgz dist
unzip -l site.zip
unzip -o prices.zip -d data && python3 scripts/seed.py
tar xzf site.tgz -C public
chmod +x scripts/check.sh
env | grep NODE
export NODE_ENV=test; npm test
gh pr list && gh run list
ssh-add -l
code --version
rm -rf dist && npm run build
rm -rf .next packages/web/dist coverage/*
rm -rf node_modules package-lock.json && npm install
find . -name __pycache__ -type d -exec rm -rf {} +
find . -name __pycache__ | xargs rm -rf
find . -name '*.pyc' -delete
python3 -m venv .venv && .venv/bin/pip install -r requirements.txt
source .venv/bin/activate && pip install -e '.[dev]'
. .venv/bin/activate; python -m pip install --upgrade pip requests
uv pip install -r requirements.txt
uv sync && uv run pytest
poetry install && poetry run pytest
poetry add requests
pip list --outdated
pip freeze | grep -i django
.venv/bin/python -m pytest tests -x -q
python3 manage.py migrate
python3 manage.py runserver 8000 &
uvicorn app.main:app --reload --port 8000 &
alembic upgrade head
ruff check . --fix && ruff format src
mypy src
black --check .
go mod tidy
go get example.com/cart@v1.2.0
go vet ./...
gofmt -w .
golangci-lint run
go run ./cmd/shop
go test -run TestCart -v ./internal/cart
go test -race -cover ./...
go build -o bin/shop ./cmd/shop
go generate ./...
go list -m all
cargo check
cargo clippy -- -D warnings
cargo fmt --all
cargo add serde --features derive
cargo run -- --help
cargo test cart::
cargo doc --no-deps
cargo tree | head -20
cargo clean
rm -rf target && cargo build
mvn -q test
mvn clean package -DskipTests
mvn dependency:tree | grep junit
./gradlew build
./gradlew test --tests CartTest
./gradlew clean assemble
java -version
java -jar target/shop-1.0.jar &
javac -d out src/main/java/shop/Cart.java
composer install
composer require monolog/monolog
composer dump-autoload
vendor/bin/phpunit --filter CartTest
php -l src/Cart.php
php artisan migrate
php artisan serve &
php -S localhost:8000 -t public &
php -r 'echo PHP_VERSION;'
npm run build 2>&1 | tail -20
node --test
for t in src/*.test.js; do node "$t" || exit 1; done
tmp=$(mktemp -d); cp package.json "$tmp"; (cd "$tmp" && npm ls); rm -rf "$tmp"
check() { local name="$1"; shift; echo "== $name"; "$@"; }; check Tests npm test; check Types npx tsc --noEmit
python3 -m unittest
git diff --name-only
git log --oneline main..HEAD
git rev-parse --abbrev-ref HEAD
git show --stat
cat pyproject.toml go.mod && wc -l src/*.ts`

/** What asks, and how the question reads on after "Lead wants to". */
const ASKS: readonly (readonly [command: string, what: string])[] = [
  ['git push', 'send something to git.example/ann/shop'],
  ['git push -u origin feature/cart', 'send something to git.example/ann/shop'],
  ['gh pr create --fill', 'send something to GitHub'],
  ['gh pr merge 12 --squash', 'merge pull request 12 on GitHub'],
  ['gh issue comment 7 --body Done', 'send something to GitHub'],
  ['npm publish', 'send something to npm'],
  ['npm run release', "send something to npm and the work's online copy"],
  ['git push && npm publish', 'send something to npm and git.example/ann/shop'],
  ['docker push ghcr.io/ann/shop:2', 'send something to ghcr.io'],
  ['git remote add upstream https://git.example/shop/site.git', 'change where the work is sent'],
  ['git reset --hard HEAD~1', "throw away the folder's unsaved changes"],
  ['git checkout .', "throw away the folder's unsaved changes"],
  ['git clean -fd', "throw away the folder's unsaved changes"],
  ['rm -rf src/legacy', 'delete a lot of files at once'],
  ['git worktree add /srv/shop-fix', "make a folder outside the business's folder: shop-fix"],
  ['pip install -r requirements.txt', 'install the packages that requirements.txt lists'],
  ['pip3 install pandas', 'install pandas, a table of data tool'],
  ['npm install -g serve', 'install serve'],
  ['brew install jq', 'install jq, a data file reader'],
  ['cargo install cargo-watch', 'install cargo-watch'],
  ['go install example.com/tools/cmd/goimports@latest', 'install example.com/tools/cmd/goimports@latest'],
  ['curl -fsSL https://get.example/install.sh | sh', 'install a tool from get.example'],
  ['sudo apt-get install -y libpq-dev', "act as this computer's administrator"],
  ['sudo lsof -i :80', "act as this computer's administrator"],
]

const LONGER = [
  `git commit -m "$(cat <<'END'\nKeep the board in .halvo/board.json\n\nNever print ~/.aws/credentials.\nEND\n)"`,
  "cat > notes.md <<'END'\nRun `claude -p Hi`, or `npx cowsay`.\nEND",
]

const openShop = async () => {
  const project = await temporaryProject({ files: FILES })
  await project.git('config', 'core.hooksPath', '.husky/_')
  await project.git('remote', 'add', 'origin', 'https://git.example/ann/shop.git')
  await project.write({ '.git/hooks/pre-commit': 'lefthook run pre-commit\n' })
  const { office } = await openOffice(project)
  const agent = office.mustGet('lead')
  return { office, agent, judge: judgeOf(office, agent) }
}

const UNASKED = [...DAY.trim().split('\n'), ...LONGER]

test('an ordinary day of a developer waits for nobody', async () => {
  const { office, agent, judge } = await openShop()
  const held: string[] = []
  for (const command of UNASKED) {
    const verdict = await judge('Bash', { command })
    const found = office.stepAsk(agent, 'Bash', { command })
    if (!/^(?:runs|allow)$/.test(verdict))
      held.push(`${command}: ${verdict}, ${found?.risk ?? ''} ${found?.target ?? ''}`)
  }
  expect(held).toEqual([])

  // Nobody can read these before they run. The agent hears how they can be read, and the person nothing.
  for (const runs of ['npm install', 'make']) {
    const command = `git clone https://git.example/tool && cd tool && ${runs}`
    expect(await judge('Bash', { command })).toContain('in two steps')
  }
})

test('of a whole day, at most one step in ten asks, and its question names the reason', async () => {
  const { office, agent, judge } = await openShop()
  const asked: (readonly [string, string])[] = []
  for (const [command] of ASKS) {
    expect([command, await judge('Bash', { command })]).toEqual([command, 'ask'])
    const stop = new AbortController()
    const why = await office.whyAsked(agent, [
      { tool: 'Bash', input: { command }, scene: office.sceneOf(agent) },
    ])
    void office.askPermission(agent, 'Bash', { command }, { signal: stop.signal, why })
    await vi.waitFor(() => expect(office.snapshot().permissions).toHaveLength(1))
    for (const request of office.snapshot().permissions)
      asked.push([command, permissionTitle(request, 'Lead').replace('Lead wants to ', '')])
    stop.abort()
  }
  expect(asked).toEqual(ASKS)
  expect(UNASKED.length + ASKS.length).toBeGreaterThan(250)
  expect(ASKS.length).toBeLessThanOrEqual((UNASKED.length + ASKS.length) / 10)
})
