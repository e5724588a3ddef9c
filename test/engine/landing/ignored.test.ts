/** What git ignores, and what must not be in a history, is the person's all the same. */
import { readdir, stat, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openShop } from '../../kit/branches'
import { temporaryFolder } from '../../kit/project'

test.for(['the app', 'its agent'])(
  'a link to the ignored data and a file above 100 MB don’t land, though %s committed them',
  async by => {
    const shop = await openShop({ files: { '.gitignore': 'data/\n' } })
    await shop.write({ 'data/raw.csv': 'Raw\n' })
    await shop.begin('plot', { 'plot.py': 'Plot\n' })
    // The pattern `data/` matches folders only, so git doesn't ignore a link of that name. The
    // link to `plot.py` stays within the repository and is to land as usual.
    const makes = `ln -s "${shop.folder}/data" data; ln -s plot.py latest.py; mkdir bin; truncate -s 110M bin/features.bin`
    await shop.inCheckout('plot', makes)
    // Here the link and the big file are in the branch's history already, so leaving them out of a
    // new commit isn't enough.
    if (by === 'its agent') await shop.inCheckout('plot', 'git add -A; git commit -qm Plot')
    // The branch has to be rebased before it lands.
    await shop.finish('menu', { 'menu.md': 'Soup\n' }, { assignee: 'ben' })
    await shop.end('plot')
    expect(shop.cardOf('plot')).toMatchObject({ column: 'done' })
    const landed = await shop.git('diff', '--name-only', 'main', 'dev', '--', ':!.halvo')
    expect(landed.split('\n')).toEqual(['latest.py', 'menu.md', 'plot.py'])
    expect(shop.notesOf('lead').slice(-2)).toEqual([
      "Git ignores bin/features.bin, which “plot” made. You find it in the project's folder.",
      'Merged “plot” into dev.',
    ])
    // `truncate` counts an M as 1024 times 1024 bytes, so the whole file is 115343360 bytes long.
    expect((await stat(join(shop.folder, 'bin/features.bin'))).size).toBe(110 * 1024 ** 2)
    // Had the link landed, switching to `dev` would bring it to the place of the person's own data
    // folder.
    await shop.git('switch', '-q', 'dev')
    expect(await shop.read('data/raw.csv')).toBe('Raw\n')
    expect(await shop.git('status', '-s', '--', '.', ':!.halvo')).toBe('')
    expect(await shop.leftovers()).toEqual([])
  },
)

/**
 * Both results worth keeping and what tools make again are in this list, so being ignored can't
 * tell the two apart. The next test and the one about tools use it for either side.
 */
const IGNORED =
  'models/\nresults/\n*.parquet\nout/\ndata/\nlocal.py\nnode_modules/\ntarget/\ndist/\nbin/\nobj/\ntmp/\nlog/\nenvs/\n.next/\n*.log\n.env*\n'

test('trained models and computed data that git ignores come to the project’s folder, whatever kind of file they are', async () => {
  const shop = await openShop({ files: { '.gitignore': IGNORED, 'pyproject.toml': '' } })
  await shop.write({ 'local.py': 'Mine\n' })
  // Besides single files there is a dataset that is a folder, with dot files and a chunk that has
  // no extension.
  const made = {
    'models/churn.pkl': 'Model',
    'results/run1/weights.npy': 'Weights',
    'results/metrics.json': '{}',
    'features.parquet': 'Features',
    'out/a.png': 'Chart',
    'data/ens.zarr/.zgroup': '{}',
    'data/ens.zarr/t2m/.zarray': '{"chunks": [1]}',
    'data/ens.zarr/t2m/0': 'Chunk',
  }
  await shop.finish('train', { ...made, 'local.py': 'Theirs\n' })
  expect(await Promise.all(Object.keys(made).map(shop.read))).toEqual(Object.values(made))
  expect(await shop.read('local.py')).toBe('Mine\n')
  // The person's `local.py` is kept, and the card's differing one comes beside it with the time
  // added to its name.
  expect(await readdir(shop.folder)).toContainEqual(expect.stringMatching(/^local\.py \d.+Z$/))
  expect(await shop.git('status', '-s', '--', '.', ':!.halvo')).toBe('')
})

test('a model whose folder is the person’s link to another disk comes to one beside it, and the card says where', async () => {
  // Without a slash at the end the pattern also covers a link, so `models` is ignored both as the
  // person's link and as the card's folder.
  const shop = await openShop({ files: { '.gitignore': 'models\nresults\n' } })
  const disk = await temporaryFolder()
  await symlink(disk, join(shop.folder, 'models'))
  await shop.finish('train', { 'models/churn.pkl': 'Model', 'results/metrics.json': '{}' })
  // The task lists where its files ended up. The model is in a folder named `models` and the time,
  // while the metrics kept their path, as nothing was in the way.
  const [model = '', ...others] = shop.taskOf('train').madeFiles ?? []
  expect(model).toMatch(/^models \d.+[\\/]churn\.pkl$/)
  expect(others).toEqual([join('results', 'metrics.json')])
  expect(await Promise.all([model, ...others].map(shop.read))).toEqual(['Model', '{}'])
  // Nothing was written through the link to the other disk.
  expect(await readdir(disk)).toEqual([])
  expect(await shop.git('status', '-s', '--', '.', ':!.halvo')).toBe('')
  expect(await shop.leftovers()).toEqual([])
})

test('what tools make again stays behind, and so does a copy of the project’s data', async () => {
  const shop = await openShop({ files: { '.gitignore': IGNORED, 'package.json': '{}', 'Cargo.toml': '' } })
  // The card makes a file with the same path and content, so there is nothing to bring and no
  // second copy may appear.
  await shop.write({ 'data/raw.csv': 'Raw\n' })
  const before = await readdir(shop.folder)
  const folders = ['node_modules/tea', '.next', 'target/debug', 'dist', 'bin', 'obj', 'tmp', 'log']
  // The environment in `envs/main` has a name of the person's choosing, but its `conda-meta`
  // folder marks it as one of conda's. The secrets stay behind too, even the one inside `data`.
  await shop.finish('build', {
    ...Object.fromEntries(folders.map(folder => [`${folder}/main.bin`, 'Built'])),
    'envs/main/conda-meta/history': '',
    'envs/main/lib/site.py': '',
    'server.log': 'Noise',
    '.env.test': 'KEY=1\n',
    'data/.env': 'KEY=1\n',
    'data/raw.csv': 'Raw\n',
  })
  expect(shop.cardOf('build').column).toBe('done')
  expect(await readdir(shop.folder)).toEqual(before)
  expect(await readdir(join(shop.folder, 'data'))).toEqual(['raw.csv'])
  expect(await shop.git('status', '-s', '--', '.', ':!.halvo')).toBe('')
})

test('a build stays behind also where nothing tells that the project is built, as with a game engine', async () => {
  // No `package.json` or `Cargo.toml` here, unlike in the test above, so the folder's name has to
  // be enough.
  const shop = await openShop({ files: { '.gitignore': 'build/\n', 'project.godot': '' } })
  await shop.finish('level', { 'build/game.x86_64': 'Built' })
  expect(shop.cardOf('level').column).toBe('done')
  expect(await readdir(shop.folder)).not.toContain('build')
})

test('a dataset that was computed anew comes as a whole beside the one that the project has', async () => {
  const shop = await openShop({ files: { '.gitignore': 'results/\n' } })
  const dataset = (rows: string) => ({
    'results/trend.parquet/_SUCCESS': '',
    'results/trend.parquet/part.0.parquet': rows,
  })
  await shop.write(dataset('Old'))
  // The same rows again make no second dataset, as the listing shows.
  await shop.finish('same', dataset('Old'))
  expect(await readdir(join(shop.folder, 'results'))).toEqual(['trend.parquet'])
  await shop.finish('trend', { ...dataset('New'), 'results/trend.png': 'Chart' })
  // A space sorts before a dot, so the dataset with the time in its name comes first. The chart
  // had no namesake and kept its name.
  const [beside = '', ...others] = (await readdir(join(shop.folder, 'results'))).toSorted()
  expect(beside).toMatch(/^trend \d.+\.parquet$/)
  expect(others).toEqual(['trend.parquet', 'trend.png'])
  const read = (folder: string) =>
    Promise.all(['_SUCCESS', 'part.0.parquet'].map(name => shop.read(`results/${folder}/${name}`)))
  // `_SUCCESS` is the same in both, yet it came along: a dataset with only its changed parts
  // couldn't be read as one. The project's own keeps its old rows.
  expect(await read(beside)).toEqual(['', 'New'])
  expect(await read('trend.parquet')).toEqual(['', 'Old'])
})
