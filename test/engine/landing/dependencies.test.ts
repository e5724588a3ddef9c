/** What runs in a card's checkout finds the checkout's code, and what is installed there stays there. */
import { expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { reuseDependencies } from '../../../src/main/git/checkouts/dependencies/reuse'
import { inTemporaryCheckout } from '../../../src/main/git/onBranch'
import { openShop, shell, writeHook } from '../../kit/branches'

/** As package managers write it for a package that is edited in place: its folder, or a module that knows its places. */
const INSTALLED = {
  folder: `echo "$PWD/src" > $SITE/__editable__.shop-1.0.pth`,
  finder: `echo "import __editable___shop_finder; __editable___shop_finder.install()" > $SITE/__editable__.shop-1.0.pth
cat > $SITE/__editable___shop_finder.py <<END
import sys
from importlib.util import spec_from_file_location
MAPPING: dict[str, str] = {'shop': '$PWD/src/shop'}
class Finder:
    @classmethod
    def find_spec(cls, name, path=None, target=None):
        if name in MAPPING: return spec_from_file_location(name, MAPPING[name] + '/__init__.py')
def install(): sys.meta_path.append(Finder)
END`,
}

// Python reads a `.pth` file at its start: a plain line is added to the module path, and a line
// that begins with `import` is run. Both kinds here hold the project's absolute path, which would
// lead a checkout back to the project's code.
test.runIf(hasPrograms('python3')).each(Object.entries(INSTALLED))(
  "a Python card's checks test its own code, which is installed by a %s",
  async (_, installed) => {
    const shop = await openShop({
      files: {
        '.gitignore': '.venv/\n__pycache__/\n_version.py\n',
        'src/shop/__init__.py': 'from shop._version import version\ndef main(): print("Bread", version)\n',
      },
    })
    // The program's first line names the project's own Python by its full path, so a plain copy
    // would run the wrong environment. `_version.py` is ignored by git and yet imported, so the
    // checkout needs it as well.
    await shell(
      shop.folder,
      `python3 -m venv --without-pip .venv; SITE=$(echo $PWD/.venv/lib/python3*/site-packages)
echo 'version = 1' > src/shop/_version.py; echo 'name = "Tool"' > $SITE/tool.py
${installed}
printf '#!%s/.venv/bin/python3\\nimport shop, tool\\nprint(tool.name)\\nshop.main()\\n' "$PWD" > .venv/bin/shop; chmod +x .venv/bin/shop`,
    )
    // The program is run by its path and then by its name after activation, as each finds the
    // environment in its own way. Hence two pairs of lines below.
    const run = '.venv/bin/shop; . .venv/bin/activate; shop'
    await shop.begin('soup')
    expect(shop.checkoutOf('soup').setup).toMatch(/\(reused \.venv\)$/)
    await shop.inCheckout('soup', 'sed -i s/Bread/Soup/ src/shop/__init__.py')
    expect(await shop.inCheckout('soup', run)).toBe('Tool\nSoup 1\nTool\nSoup 1')

    // This writes into the existing file. If the checkout merely linked to the project's, the
    // project would print `Newer` too.
    await shop.inCheckout(
      'soup',
      'echo "name = \'Newer\'" > $(echo .venv/lib/python3*/site-packages)/tool.py',
    )
    expect(await shop.inCheckout('soup', '.venv/bin/shop')).toBe('Newer\nSoup 1')
    expect(await shell(shop.folder, run)).toBe('Tool\nBread 1\nTool\nBread 1')

    // A checkout may be made from another, and a landing's hooks run in one of their own.
    const { path } = shop.checkoutOf('soup')
    // The edit to Soup isn't committed, so a checkout at HEAD prints `Bread`, while its packages
    // come from the card's checkout and give `Newer`.
    await inTemporaryCheckout(path, { branch: 'before', detachedAt: 'HEAD' }, async top => {
      await reuseDependencies(path, top)
      expect(await shell(top, '.venv/bin/shop')).toBe('Newer\nBread 1')
    })
    // The commit goes through only if the program prints the card's own code. With the project's
    // it would print `Bread`, and `grep` would fail.
    await writeHook(shop, 'pre-commit', '.venv/bin/shop | grep Soup')
    await shop.end('soup')
    expect(await shop.git('show', '--format=', '--name-only', 'dev')).toBe('src/shop/__init__.py')
  },
)

test("what Python leaves in a card's checkout doesn't land, though the project has no list of ignored files", async () => {
  const shop = await openShop()
  // Compiled files and a virtual environment, of which no `.gitignore` tells git to keep out.
  const made = ['tools/__pycache__/menu.cpython-313.pyc', '.venv/pyvenv.cfg', '.venv/lib/pytest.py']
  await shop.begin('soup', Object.fromEntries(['tools/menu.py', ...made].map(file => [file, ''])))
  await shop.end('soup')
  expect(await shop.git('show', '--format=', '--name-only', 'dev')).toBe('tools/menu.py')
})

test('packages of one JavaScript repository load each other from their own checkout', async () => {
  const shop = await openShop({
    files: {
      '.gitignore': 'node_modules/\n',
      'packages/menu/package.json': '{"name":"@shop/menu"}',
      'packages/menu/index.js': 'console.log("Bread", require("tool"))',
      'packages/site/package.json': '{"name":"@shop/site"}',
      'packages/site/index.js': 'require("@shop/menu"); console.log(require("tool"))',
    },
  })
  // Two versions of one package, so the output tells which folder a package was loaded from:
  // `menu` finds 1 at the top, and `site` finds 2 in its own folder.
  await shop.write({
    'node_modules/tool/index.js': 'module.exports = 1',
    'node_modules/.cache/old': '',
    'packages/site/node_modules/tool/index.js': 'module.exports = 2',
  })
  // Relative links, as package managers make them for packages of the same repository. They have
  // to lead to the checkout's `packages/menu`.
  await shell(
    shop.folder,
    'mkdir node_modules/@shop node_modules/.bin; ln -s ../../packages/menu node_modules/@shop; ln -s ../@shop/menu/index.js node_modules/.bin/menu',
  )
  await shop.begin('soup')
  await shop.inCheckout('soup', 'sed -i s/Bread/Soup/ packages/menu/index.js')
  const run = 'node packages/site; node node_modules/.bin/menu; ls -A node_modules'
  // `site` loads `menu` first, which prints `Soup 1`, and then prints its own 2. The linked
  // program prints `Soup 1` again, and the old `.cache` wasn't brought along.
  expect(await shop.inCheckout('soup', run)).toBe('Soup 1\n2\nSoup 1\n.bin\n@shop\ntool')
  // The `mkdir` works only because `.cache` is missing. Replacing a package here must leave the
  // project's at 1, as the run in its folder shows.
  await shop.inCheckout('soup', 'rm -r node_modules/tool; mkdir node_modules/tool node_modules/.cache')
  await shop.inCheckout('soup', 'echo "module.exports = 3" > node_modules/tool/index.js')
  expect(await shop.inCheckout('soup', 'node packages/site')).toBe('Soup 3\n2')
  expect(await shell(shop.folder, 'node packages/site')).toBe('Bread 1\n2')
  await shop.end('soup')
  expect(await shop.git('show', '--format=', '--name-only', 'dev')).toBe('packages/menu/index.js')
})
