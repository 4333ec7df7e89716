import vue from 'eslint-plugin-vue'
import tseslint from 'typescript-eslint'

/** The subjects of `ui/lib`; each may use those before it, and none after it. */
const subjects = [
  'spreadsheets',
  'settings',
  'staff',
  'reports',
  'menu',
  'members',
  'marketing',
  'orders',
  'pricing',
  'tables',
  'refunds',
  'cart',
  'checkout',
  'shifts',
  'printing',
]

const upwards = { regex: '(^|/)\\.\\./', message: 'Start at the root: @/…' }

const oneWay =
  'Imports go one way: see the README, and within ui/lib the subjects in eslint.config.js.'

const keepOut = (patterns, { allowTypeImports = false } = {}) => ({
  '@typescript-eslint/no-restricted-imports': [
    'error',
    {
      patterns: [
        upwards,
        ...patterns.map((regex) => ({ regex, allowTypeImports, message: oneWay })),
      ],
    },
  ],
})

/** The business rules are plain functions: no framework, no bridge. */
const rules = (files, later) => ({
  files: [files],
  ignores: ['**/*.{test,bench}.ts'],
  rules: {
    'no-restricted-globals': ['error', 'window', 'document', 'localStorage'],
    ...keepOut([
      '^(vue|pinia|element-plus)(/|$)',
      '^@/(host|shell)/',
      '^@/ui/(?!lib/)',
      ...later.map((subject) => `^(@/ui/lib|\\.)/${subject}/`),
    ]),
  },
})

export default tseslint.config(
  { ignores: ['dist/', 'node_modules/'] },
  tseslint.configs.recommended,
  vue.configs['flat/essential'],
  {
    files: ['**/*.vue'],
    languageOptions: { parserOptions: { parser: tseslint.parser } },
  },
  {
    rules: {
      eqeqeq: ['error', 'always', { null: 'ignore' }],
      'no-console': 'off',
      'vue/multi-word-component-names': 'off',
    },
  },
  { files: ['**/*.{ts,vue}'], rules: keepOut([]) },
  {
    // A promise that nobody handles in the host is a failure that nobody hears of.
    files: ['host/**/*.ts', 'shell/**/*.ts'],
    languageOptions: { parserOptions: { projectService: true } },
    rules: {
      '@typescript-eslint/no-floating-promises': 'error',
      ...keepOut(['^@/ui/']),
    },
  },
  { files: ['shell/**/*.ts'], rules: keepOut(['^@/(host|ui)/']) },
  { files: ['common/**/*.ts'], rules: keepOut(['^@/(host|shell|ui)/']) },
  {
    // Pages take only the bridge's types from the host.
    files: ['ui/**/*.{ts,vue}', 'customer-display/**/*.{ts,vue}'],
    ignores: ['**/*.{test,bench}.ts'],
    rules: keepOut(['^@/(host|shell)/'], { allowTypeImports: true }),
  },
  rules('ui/lib/**/*.ts', subjects),
  subjects.map((subject, index) => rules(`ui/lib/${subject}/**/*.ts`, subjects.slice(index + 1))),
)
