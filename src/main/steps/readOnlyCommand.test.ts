import { expect, test } from 'vitest'
import { shop } from '../../../test/kit/stepScene'
import { readOnlyCommand } from './readOnlyCommand'

test.each([
  [''],
  ['A=1'],
  ['LC_ALL=C GIT_PAGER=cat git log | grep PATH=/bin'],
  ['git branch -avv --sort -committerdate && git branch --contains HEAD~3'],
  ['uniq -f 2 a.txt | /usr/bin/sort -k 2 && tree -L 2 && rg --pretty a'],
  ['cd src && ls -la 2> /dev/null | head -5'],
  ['git -C ../site log --oneline -5 && git branch'],
  ["find . -name '*.ts' | xargs grep -n todo"],
  ['for f in *.md; do wc -l "$f"; done'],
])('%j only looks', line => {
  expect(readOnlyCommand({ command: line }, shop())).toBe(true)
})

test.each([
  ['npm test'],
  ['ls > files.txt'],
  ['git branch -D old'],
  ['git branch --delete x'],
  ['git branch -f main HEAD~3'],
  ['git branch -m main x'],
  ['git branch new'],
  ['git -c core.fsmonitor=./x.sh status'],
  ['git --git-dir=docs/x --work-tree=. status'],
  ["env -S'git push'"],
  ['xargs < commands.txt'],
  ['uniq a.txt b.txt'],
  ['tree -o a.txt'],
  ['rg --pre ./x.sh a'],
  ['./ls'],
  ['PATH=.; ls'],
  ['GIT_EXTERNAL_DIFF=./x.sh git diff'],
  ['less -o a.txt b.txt'],
  ['git diff --output=a.txt'],
  ['git -C ../site commit -am done'],
  ['/usr/bin/find . -delete'],
  ["find . -exec sh -c 'rm a' ';'"],
  ['sort -uo names.txt names.txt'],
  ['echo "Pushed: $(git push 2>&1)"'],
  ['HOW=-delete; find . $HOW'],
  ['cat `touch a`'],
  ['ls "'],
  ["test -v 'a[$(touch b)]'"],
  ["echo $(( '$(touch b)' ))"],
])('%j does more', line => {
  expect(readOnlyCommand({ command: line }, shop())).toBe(false)
})
