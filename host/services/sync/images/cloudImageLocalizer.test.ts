/*
 * Runs the localizer against a fake head office, a till's database and the image folder on disk.
 * The office's replies are scripted in three ways: plan queues them for one path, rules.trouble
 * decides for each request, and hold keeps one back until it is released. What carries over from
 * one run to the next is the database with its address map, and the files. The later tests go
 * through a whole pull, where the pictures arrive after the pull itself has ended, hence the
 * waits.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { imagesDir } from '@/host/services/images/imageManager'
import type { Trouble } from '@/testing/fakes/headOffice'
import { tillAndOffice } from '@/testing/till'
import { until } from '@/testing/timers'
import { localizeCloudImages, localNameFor } from './cloudImageLocalizer'

const PICTURE = '/uploads/a.png'
const MB = 1024 * 1024
/**
 * The bytes with which a JPEG begins. They have to be written as latin1, one byte for each
 * character; UTF-8 would make two of each.
 */
const JPEG = '\xff\xd8\xff'
/**
 * Zeros after the JPEG start, so that a body can have an exact size and still be taken for a
 * picture. Three bytes are the least that hold the start.
 */
const bytes = (count: number): Trouble => {
  const body = Buffer.alloc(count)
  body.write(JPEG, 'latin1')
  return { body }
}

async function tillWithPicture() {
  const till = await tillAndOffice()
  const { serverUrl } = till.office.account
  till.db.exec(
    `INSERT INTO dishes (id, name, price, image, local_modified) VALUES (1, '米饭', 2, '${PICTURE}', -1)`,
  )
  return {
    ...till,
    localPath: `dishes/${localNameFor(serverUrl + PICTURE)}`,
    // Each call is a run of its own that remembers no attempts, so whatever a later run knows
    // comes from the map.
    localize: () => localizeCloudImages(till.db, serverUrl),
    image: () => till.row('SELECT image FROM dishes WHERE id = 1').image,
    failures: () => till.row('SELECT fail_count FROM cloud_image_map').fail_count,
  }
}

// The query is cut off before the extension is read, or the first address would end in ".2". The
// last one ends in a name that is all dot and no extension, so it falls back to .jpg.
test.each([
  ['http://a/b.PNG?v=1.2', '.png'],
  ['http://a/b.exe', '.jpg'],
  ['http://a/b.png/.gif', '.jpg'],
])('%s is stored as a %s', (url, extension) => {
  expect(localNameFor(url)).toMatch(new RegExp(`^cloud_[0-9a-f]{16}\\${extension}$`))
})

test('one download serves every row that names the picture, and dirties none', async () => {
  const { office, db, localize, localPath, row, marks, image } = await tillWithPicture()
  // Nothing is planned for gone.png, so its address has to stay in the list while its neighbour is
  // replaced.
  db.exec(`
    UPDATE dishes SET detail_images = '["${PICTURE}", "dishes/own.png", "/uploads/gone.png"]', local_modified = -1;
    INSERT INTO combo_packages (name, price, image) VALUES ('套餐', 9, '${office.account.serverUrl}${PICTURE}')`)
  office.plan(PICTURE, bytes(3))
  await localize()

  expect(readFileSync(join(imagesDir(), localPath), 'latin1')).toBe(JPEG)
  expect(
    row('SELECT d.image, d.detail_images, c.image AS combo FROM dishes d, combo_packages c'),
  ).toEqual({
    image: localPath,
    detail_images: `["${localPath}","dishes/own.png","/uploads/gone.png"]`,
    combo: localPath,
  })
  // The package's mark comes from its own plain insert. Localizing neither sets a mark on the dish
  // nor clears the one on the package.
  expect([marks('dishes'), marks('combo_packages')]).toEqual([[0], [1]])

  // The address comes back as if sent anew. The map knows its file, so the count of requests stays
  // at one.
  db.exec(`UPDATE dishes SET image = '${PICTURE}'`)
  await localize()
  expect(image()).toBe(localPath)
  expect(office.received(PICTURE)).toHaveLength(1)
  expect(office.received(PICTURE)[0].headers.authorization).toBeUndefined()
})

/**
 * By default the picture's address redirects to itself, so each planned reply answers the next
 * hop.
 */
const redirect = (Location = PICTURE): Trouble => ({ status: 302, headers: { Location } })

test.each([
  ['three redirects', [redirect(), redirect(), redirect(), bytes(3)], true],
  ['four redirects', [redirect(), redirect(), redirect(), redirect(), bytes(3)], false],
  ['a redirect to nowhere', [redirect('http://[')], false],
  ['a redirect to a file', [redirect('file:///etc/passwd')], false],
  ['10 MB', [bytes(10 * MB)], true],
  ['a byte more', [bytes(10 * MB + 1)], false],
])('a picture behind %s', async (_, replies, isStored) => {
  const { office, localize, localPath, image, failures } = await tillWithPicture()
  office.plan(PICTURE, ...replies)
  await localize()
  expect([image(), failures()]).toEqual(isStored ? [localPath, 0] : [PICTURE, 1])
})

// A failure without a usable answer counts up to 4 at most, so the address is asked for in all
// seven runs. An answer that is no picture counts up to 5, and runs six and seven skip the
// address. The dish names the picture three times, yet each run sends one request at most.
test.each<[string, Trouble, boolean]>([
  ['an outage', { drop: true }, true],
  ['an overload', { status: 503 }, true],
  ['"not found"', { status: 404 }, false],
  ['a page', { body: '<html>' }, false],
])('after %s in seven runs', async (_, trouble, recovers) => {
  const { office, db, localize, localPath, image } = await tillWithPicture()
  db.exec(`UPDATE dishes SET detail_images = '["${PICTURE}", "${PICTURE}"]'`)
  office.rules.trouble = () => trouble
  for (let run = 0; run < 7; run++) await localize()
  expect(office.requests).toHaveLength(recovers ? 7 : 5)

  office.rules.trouble = () => bytes(3)
  await localize()
  expect(image()).toBe(recovers ? localPath : PICTURE)
})

test('a till that was set up from a backup fetches the pictures that it shows', async () => {
  const { office, db, localize, localPath } = await tillWithPicture()
  office.rules.trouble = () => bytes(3)
  await localize()
  // The file is deleted in both rounds. While the dish names it, it is fetched again under the
  // same path; once no row does, it stays away and the run reports nothing new.
  for (const isShown of [true, false]) {
    rmSync(join(imagesDir(), localPath))
    if (!isShown) db.exec('UPDATE dishes SET image = NULL')
    expect(await localize()).toBe(isShown)
    expect(existsSync(join(imagesDir(), localPath))).toBe(isShown)
  }
})

test('a pull leaves the pictures on the menu, and fetches the new ones', async () => {
  const { office, sync, image, localPath, row } = await tillWithPicture()
  office.rules.trouble = ({ name }) => (name.startsWith('/uploads/') ? bytes(3) : undefined)
  const id = office.add('dish', { name: '面', price: 9, image: PICTURE, detailImages: [PICTURE] })
  await sync.pull()
  await until(() => image() === localPath)
  const noodles = () =>
    row('SELECT image, detail_images, local_modified FROM dishes WHERE id = ?', id)
  await until(() => noodles().image === localPath)
  const shown = { image: localPath, detail_images: `["${localPath}"]`, local_modified: 0 }

  // The first change leaves the picture alone. The second names a file that this till does not
  // have, so the pictures held here stay.
  for (const sent of [
    { price: 10 },
    { image: 'dishes/of-another-till.png', detailImages: ['dishes/of-another-till.png'] },
  ]) {
    office.change(id, sent)
    await sync.pull()
    expect(noodles()).toEqual(shown)
  }
  // An empty image does not count as a missing file, so it does take the picture off the dish.
  office.change(id, { image: '' })
  await sync.pull()
  expect(noodles()).toEqual({ ...shown, image: '' })
})

test("a picture that was chosen here survives head office's next change of the dish", async () => {
  const { office, db, sync, row } = await tillWithPicture()
  office.rules.trouble = ({ name }) => (name.startsWith('/uploads/') ? bytes(3) : undefined)
  const id = office.add('dish', { name: '面', price: 9, image: PICTURE })
  const noodles = () => row('SELECT image, price FROM dishes WHERE id = ?', id)
  await sync.pull()
  // The downloaded picture has to be in place first, so that the user's choice replaces a local
  // path and not the address.
  await until(() => noodles().image !== PICTURE)
  db.prepare("UPDATE dishes SET image = 'dishes/own.png' WHERE id = ?").run(id)
  office.change(id, { price: 10 })
  await sync.pull()
  expect(noodles()).toEqual({ image: 'dishes/own.png', price: 10 })
})

test('a picture that is chosen during the download stays', async () => {
  const { office, db, localize, image } = await tillWithPicture()
  const release = office.hold(PICTURE, bytes(3))
  const run = localize()
  // Once the request is out, the localizer has already read the old address from the row. Its
  // update looks for that value and no longer finds it.
  await until(() => office.requests.length)
  db.exec("UPDATE dishes SET image = 'dishes/own.png'")
  release()
  await run
  expect(image()).toBe('dishes/own.png')
})
