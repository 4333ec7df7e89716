import vue from 'eslint-plugin-vue'
import tseslint from 'typescript-eslint'

const keepOut = (...patterns) => ({
  '@typescript-eslint/no-restricted-imports': [
    'error',
    { patterns: patterns.map((regex) => ({ regex, allowTypeImports: false })) },
  ],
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
  {
    // A promise that nobody handles in the host is a failure that nobody hears of.
    files: ['host/**/*.ts', 'shell/**/*.ts'],
    languageOptions: { parserOptions: { projectService: true } },
    rules: {
      '@typescript-eslint/no-floating-promises': 'error',
      ...keepOut('/ui/'),
    },
  },
  {
    files: ['common/**/*.ts'],
    rules: keepOut('/(host|shell|ui)/'),
  },
  {
    // The business rules are plain functions: no framework, no bridge.
    files: ['ui/lib/**/*.ts'],
    ignores: ['**/*.test.ts'],
    rules: keepOut('^vue$', '^pinia$', '^element-plus', '/core/', '/host/', '/shell/'),
  },
  {
    // Pages take only the bridge's types from the host.
    files: ['ui/**/*.{ts,vue}', 'customer-display/**/*.{ts,vue}'],
    ignores: ['ui/lib/**', '**/*.test.ts'],
    rules: {
      '@typescript-eslint/no-restricted-imports': [
        'error',
        { patterns: [{ regex: '/(host|shell)/', allowTypeImports: true }] },
      ],
    },
  },
)
