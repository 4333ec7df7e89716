import vue from '@vitejs/plugin-vue'
import { ElementPlusResolver } from 'unplugin-vue-components/resolvers'
import Components from 'unplugin-vue-components/vite'
import { defineConfig } from 'vite'

/**
 * Each page brings only the Element Plus components in its template; their styles come as one.
 * Number fields are our own, which never cut what was typed.
 */
const components = Components({
  dts: false,
  dirs: [],
  resolvers: [
    (name) =>
      name === 'ElInputNumber'
        ? { name: 'default', from: '@/ui/components/NumberField.vue' }
        : undefined,
    ElementPlusResolver({ importStyle: false }),
  ],
})

/** `vite build --app` builds the pages, the host, and the script that gives pages their bridge. */
export default defineConfig({
  plugins: [vue(), components],
  resolve: { tsconfigPaths: true },
  publicDir: 'ui/public',
  server: { host: 'localhost', port: 5273, strictPort: true },
  builder: {
    buildApp: async ({ build, environments: { client, host, bridge } }) => {
      await Promise.all([build(client), build(host), build(bridge)])
    },
  },
  environments: {
    client: {
      build: {
        outDir: 'dist/pages',
        rolldownOptions: { input: ['ui/index.html', 'customer-display/index.html'] },
        chunkSizeWarningLimit: 2000,
      },
    },
    host: {
      consumer: 'server',
      build: {
        outDir: 'dist/host',
        copyPublicDir: false,
        sourcemap: true,
        rolldownOptions: {
          input: { main: 'host/main.ts', 'clear-hotkey': 'host/clearHotkey.ts' },
          // They are optional: npm leaves them out without a word where they cannot be installed.
          external: ['serialport', 'usb'],
        },
      },
    },
    bridge: {
      consumer: 'client',
      build: {
        outDir: 'dist/bridge',
        copyPublicDir: false,
        rolldownOptions: {
          input: 'host/bridge/client.ts',
          output: { format: 'iife', entryFileNames: 'client.js' },
        },
      },
    },
  },
})
