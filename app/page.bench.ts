import { startBuiltGallery } from "../testkit/commands/gallery-server.ts"

// from the start of the navigation to the first frame that shows the components in their own fonts
const gallery = await startBuiltGallery()
for (const what of ["cold", "again", "again"]) {
  const page = await gallery.browser.newPage()
  await page.goto(gallery.url)
  await page.waitForSelector("[data-component=gallery] section")
  const time = await page.evaluate(async () => {
    await document.fonts.ready
    return new Promise<number>((done) => requestAnimationFrame(() => done(performance.now())))
  })
  console.log(`page load to usable, ${what}: ${Math.round(time)} ms`)
  await page.close()
}
await gallery.close()
