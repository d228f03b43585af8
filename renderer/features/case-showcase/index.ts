export * from './public-cases.ts'
