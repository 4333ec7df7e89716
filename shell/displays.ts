import { openWindows, type Bounds } from './windows'

export interface Display {
  id: string
  name: string
  primary: boolean
  bounds: Bounds
  /** The bounds without task bars and docks. */
  workArea: Bounds
  scaleFactor: number
  /** Degrees. */
  rotation: number
  /** A built-in panel. */
  internal: boolean
}

const boundsOf = (x: number, y: number, width: number, height: number): Bounds => ({
  x,
  y,
  width,
  height,
})

/** The system's displays, as long as a window is open. */
export async function displays(): Promise<Display[]> {
  const [window] = openWindows()
  if (!window) return []
  const { screenInfos } = await window.page.send('Emulation.getScreenInfos')
  return screenInfos.map((screen) => ({
    id: screen.id,
    name: screen.label,
    primary: screen.isPrimary,
    bounds: boundsOf(screen.left, screen.top, screen.width, screen.height),
    workArea: boundsOf(screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight),
    scaleFactor: screen.devicePixelRatio,
    rotation: screen.orientation.angle,
    internal: screen.isInternal,
  }))
}

/** One that has moved, as when screens begin to mirror or cease to, has gone and come. */
const placeOf = ({ id, bounds }: Display) => JSON.stringify([id, bounds])
const missingIn = (some: Display[], all: Display[]) =>
  all.filter((each) => !some.some((display) => placeOf(display) === placeOf(each)))

const LOOK_FOR_DISPLAYS_EVERY = 2000

interface DisplayListeners {
  added(display: Display): void
  /** Switched off or unplugged. */
  removed(display: Display): void
  /** Nothing came or went, but a display may have been away in between. */
  unchanged(): void
}

/** Tells of every display that comes or goes; returns the end of the watch. */
export function watchDisplays({ added, removed, unchanged }: DisplayListeners): () => void {
  let known: Display[] | undefined
  const look = async () => {
    const present = await displays()
    // Without a window nobody can say.
    if (present.length === 0) return
    const before = known ?? present
    known = present
    const gone = missingIn(present, before)
    const come = missingIn(before, present)
    gone.forEach(removed)
    come.forEach(added)
    if (!gone.length && !come.length) unchanged()
  }
  const ignore = () => {}
  look().catch(ignore)
  const timer = setInterval(() => void look().catch(ignore), LOOK_FOR_DISPLAYS_EVERY)
  return () => clearInterval(timer)
}
