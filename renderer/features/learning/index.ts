export { default as GrowthHome } from './GrowthHome.vue'
