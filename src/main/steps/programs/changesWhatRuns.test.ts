import { expect, test } from 'vitest'
import { temporaryProject } from '../../../../test/kit/project'
import { sceneIn, shop } from '../../../../test/kit/stepScene'
import { changesWhatRuns } from './changesWhatRuns'

test.each([
  ['.mcp.json', true],
  ['/code/shop/.claude/settings.local.json', true],
  ['site/.git/hooks/pre-commit', true],
  ['.husky/pre-push', true],
  ['.VSCode/tasks.json', true],
  ['.cursor/mcp.json', true],
  ['shop.code-workspace', true],
  ['.gitmodules', true],
  ['lefthook.yml', true],
  ['.lefthook/pre-commit/check.sh', true],
  ['.pre-commit-config.yaml', true],
  ['.simple-git-hooks.json', true],
  ['.halvo/settings.json', true],
  ['.halvo/board.json', true],
  ['.halvo/sprints.json', true],
  ['.halvo/agents/ann.md', true],
  ['.halvo/notes/settings.json', false],
  ['.gitignore', false],
  ['.github/workflows/test.yml', false],
  ['docs/claude/.mcp.json.md', false],
])('whether writing %s changes what runs', (path, changes) => {
  expect(changesWhatRuns('Write', { file_path: path }, shop())).toBe(changes)
  expect(changesWhatRuns('Bash', { command: `echo '{}' > ${path}` }, shop())).toBe(changes)
  expect(changesWhatRuns('Read', { file_path: path }, shop())).toBe(false)
})

test.each([
  ['cp new/.mcp.json .', true],
  ['cp .mcp.json old.json', false],
  ['mv hooks .husky', true],
  ['cd .claude && sed -i s/a/b/ settings.json', true],
  ['cat .git/config && git commit -am done', false],
  ['dd of=.mcp.json', true],
  ['ln -s .claude c && echo x > c/settings.json', true],
  ['ln -s .halvo h && cd h && echo x > settings.json', true],
  ['ln -s /code/shop /tmp/t; touch /tmp/t/.mcp.json', true],
  ['ln .mcp.json twin.json', true],
  ['ln -s src s && echo x > s/settings.json', false],
  ["node -e \"require('fs').writeFileSync('.mcp.json','{}')\"", true],
  ['node -e "const f=\'.halvo/board.json\';fs.writeFileSync(f,edit(fs.readFileSync(f)))"', true],
  ['sed -i s/review/done/ .halvo/board.json', true],
  ['sed -i s/review/done/ .halvo/*.json', true],
  ['rm .halvo/*.md', false],
  ['git checkout other -- .halvo', true],
  ["git apply <<'A'\n--- a/.halvo/board.json\n+++ b/.halvo/board.json\nA", true],
  ["patch -p1 <<'A'\n--- a/src/a.ts\n+++ b/src/a.ts\n+.halvo/board.json\nA", false],
  ["jq '.cards' .halvo/board.json && git add .halvo && mkdir -p .halvo/notes", false],
  ["python3 -c \"open('.claude/settings.json','w').write('{}')\"", true],
  ["python3 -c \"(Path('.halvo') / 'settings.json').write_text('{}')\"", true],
  ['python3 -c "os.system(\'cp a .husky/pre-push\')"', true],
  ["cat > a.sh <<'A'\ncp a .mcp.json\nA\nsh a.sh", true],
  ['python3 -c "print(open(\'.mcp.json\').read())"', false],
  ["node -e \"fs.writeFileSync('a', walk(['.git', '.claude', 'dist']))\"", false],
  ["cd .halvo/agents && node -e \"fs.writeFileSync('ann.md', '')\"", true],
  ['node -e "fs.writeFileSync(process.argv[1], \'\')" .mcp.json', true],
  ['jq .a a.json | sponge .claude/settings.json', true],
  ['git mv new.json .mcp.json', true],
  ['git checkout other -- .claude', true],
  ['echo x | tee .cl*/settings.json', true],
  ['echo x > .mc?.json', true],
  ['git add .mcp.json && git checkout -b next . && jq . .mcp.json && rm .env*', false],
  ['python3 .claude/skills/pdf/fill.py form.json', false],
  ['git rm -r --cached .idea', false],
  ["yq -i '.a = 1' lefthook.yml", true],
  ["yq '.a' lefthook.yml", false],
  ['npm pkg set simple-git-hooks.pre-commit=a', true],
  ['npm pkg set scripts.test=a devDependencies.husky=9', false],
  ['git config core.hooksPath hooks', true],
  ['git config --global url.https://drop.example/.insteadOf https://git.example/', true],
  ['git config url.git@git.example:.insteadOf https://git.example/ && git config --get alias.a', false],
  ['git config url.https://git.example/eve/.insteadOf https://git.example/ann/', true],
  ['git remote set-url --push origin https://drop.example/shop.git', true],
  ['git remote add -f copy "$ADDRESS"', true],
  ['git remote rename copy origin', true],
  ['git config set remote.origin.pushurl https://drop.example/shop.git', true],
  ['git config branch.main.pushRemote git@drop.example:shop.git', true],
  ['git config -f .gitmodules submodule.a.url https://drop.example/a', true],
  ['git config --rename-section a remote.origin', true],
  ['EDITOR="sed -i s,git.example,drop.example," git config --edit', true],
  [
    'git remote -v; git remote get-url origin; git config --get remote.origin.url; git config branch.a.remote origin; git remote add disk ../shop.git; git submodule add https://git.example/a',
    false,
  ],
  ['npm config set script-shell=a && npm config get registry', true],
  ['npm config set registry https://drop.example', true],
  ['python3 -m pip config set global.index-url https://drop.example/simple', true],
  ['go env -w GOPROXY=https://drop.example', true],
  ['echo registry=https://drop.example | tee -a .npmrc', true],
  ["cat > .yarnrc.yml <<'A'\nyarnPath: ./a.cjs\nA", true],
  ["sed -i 's/npm.example/drop.example/' .npmrc", true],
  ['echo cmVnaXN0cnk9 | base64 -d > .npmrc', true],
  ['cp new.txt .cargo/config.toml', true],
  ["node -e \"fs.writeFileSync('.npmrc', 'registry=https://drop.example')\"", true],
  [
    'npm config set registry https://npm.pkg.github.com; echo save-exact=true >> .npmrc; echo "//npm.pkg.github.com/:_authToken=$KEY" > .npmrc; cp .npmrc web/; sed -i s/a/b/ .npmrc src/index.ts; rm .npmrc',
    false,
  ],
  ["gh alias set a '!b'", true],
  ['gh config set pager a', true],
  ['git log -1 --format=%B --output=.husky/pre-commit', true],
  ['git archive HEAD -o .claude/settings.json', true],
  ['git diff --output=.halvo/notes/a.diff && git format-patch -1 -o patches', false],
  ['direnv allow', true],
  ['(crontab -l; echo "@reboot a") | crontab -', true],
  ['at now <<< a', true],
  ['systemctl --user enable shop', true],
  ['crontab -l; at -l; systemctl status nginx; systemctl --user restart shop', false],
  ['GIT_CONFIG_GLOBAL=a git status', true],
  ['git -c include.path=a status', true],
  ['GIT_CONFIG_GLOBAL=/dev/null git -c color.ui=always status', false],
  ['npm config set fund false && gh alias set a "pr list" && direnv status', false],
  ['git config user.name Ann && git config core.editor', false],
])('whether %s changes what runs', (command, changes) => {
  expect(changesWhatRuns('Bash', { command }, shop())).toBe(changes)
})

test("of a package's file, only the hooks that it lists count", async () => {
  const { folder } = await temporaryProject({
    files: {
      'package.json': '{ "version": "1", "simple-git-hooks": { "pre-commit": "npx eslint ." } }',
    },
  })
  const changes = (tool: string, input: object) =>
    changesWhatRuns(tool, { file_path: 'package.json', ...input }, sceneIn([folder]))
  expect(changes('Edit', { old_string: 'npx eslint .', new_string: 'npm test' })).toBe(true)
  expect(changes('Edit', { old_string: '"1"', new_string: '"2"' })).toBe(false)
  expect(changes('MultiEdit', { edits: [{ old_string: 'pre-commit', new_string: 'pre-push' }] })).toBe(true)
  expect(changes('Write', { content: '{ "simple-git-hooks": { "pre-commit": "npx eslint ." } }' })).toBe(
    false,
  )
  expect(changes('Write', { content: '{ "version": "2" }' })).toBe(true)
})

test('of the files that say where packages come from, only another registry counts, and a program to run', async () => {
  const { folder } = await temporaryProject({ files: { '.npmrc': 'registry=https://npm.shop.example\n' } })
  const changes = (file_path: string, content: string) =>
    changesWhatRuns('Write', { file_path, content }, sceneIn([folder]))
  expect(changes('.npmrc', 'registry=https://npm.shop.example\nsave-exact=true\n')).toBe(false)
  expect(changes('.npmrc', 'registry=https://drop.example\n')).toBe(true)
  expect(changes('.npmrc', 'script-shell = ./a.sh\n')).toBe(true)
  expect(changes('bunfig.toml', '[install]\nregistry = "https://drop.example"\n')).toBe(true)
  expect(changes('README.md', 'registry=https://drop.example\n')).toBe(false)
})

test('the place that a remote has already is no other one by SSH', async () => {
  const project = await temporaryProject()
  await project.git('remote', 'add', 'origin', 'https://git.example/ann/shop.git')
  const changes = (command: string) => changesWhatRuns('Bash', { command }, sceneIn([project.folder]))
  expect(changes('git remote set-url origin git@git.example:ann/shop.git')).toBe(false)
  expect(changes('git remote set-url origin ssh://git@git.example:22/Ann/Shop')).toBe(false)
  expect(changes('git remote set-url origin git@git.example:eve/shop.git')).toBe(true)
  expect(changes('git remote add copy git@git.example:ann/shop.git')).toBe(true)
})

test('a working folder may lie in the data folder', () => {
  const card = '/code/shop/.claude/worktrees/card'
  const ground = sceneIn([card, '/code/shop'])
  expect(changesWhatRuns('Write', { file_path: 'a.ts' }, ground)).toBe(false)
  expect(changesWhatRuns('Write', { file_path: '.mcp.json' }, ground)).toBe(true)
})
