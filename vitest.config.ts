import vue from '@vitejs/plugin-vue'
import { configDefaults, defineConfig } from 'vitest/config'

const exclude = [...configDefaults.exclude, 'dist']

export default defineConfig({
  plugins: [vue()],
  resolve: { tsconfigPaths: true },
  test: {
    // The hosts that tests start inherit it.
    env: { MENSARO_LOOPBACK_ONLY: '1' },
    silent: 'passed-only',
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 30_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'units',
          include: ['**/*.test.ts'],
          exclude: [...exclude, 'tests'],
          benchmark: { exclude: [...exclude, 'tests'] },
        },
      },
      {
        extends: true,
        test: {
          name: 'application',
          include: ['tests/**/*.test.ts'],
          exclude,
          benchmark: { include: ['tests/**/*.bench.ts'] },
          // Each step has its own limit; a long story must not fail for a busy machine.
          testTimeout: 300_000,
          hookTimeout: 120_000,
          globalSetup: 'scripts/build.js',
          // Starting a browser each, these would slow the others down.
          sequence: { groupOrder: 1 },
          maxWorkers: 4,
        },
      },
    ],
  },
})
