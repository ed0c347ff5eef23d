import { wordList } from './word-list.ts'

/** The keys that type particles and endings; in a few of them Shift matters. */
export const PARTICLE_KEYS: ReadonlySet<string> = wordList(`
  dms sms dl rk fmf dmf dml dp dptj dprp dpcj fh dmfh fhTj dmfhTj fhtj dmfhtj dhk rhk dlfkd fkd dmlfh eh aks qnxj
  Rkwl akwk whck ekfka qhek cufrja rkxdms rkxdmsrjs rkxdmsrj rkxdmsep rkxdl dlsk sk dlek dlf dlswl dlsrk dlsrjd
  dlsrjs dlfks fks ek fkrh dlfkrh fksms dlfksms sp dy dlrjs rjs rj rjdi rjek dpdms dpfmf dptjdms dptjeh dpdptj dpej
  dpeh dpaks dlfk fk dldk dk dlskak dmfhsms fhsms dmfheh fheh dhksms rhksms dprpsms dprpeh qnxjsms Rkwlsms Rkwleh
  aksdms akseh qheksms dlqslek qslek dla dldyd dldpdy dpdy dPdy dlwjs dlgn gkrh gotj gkf gks gksms gksek go gody
  gkrhtj gkrjsk gkwk gkwksk gkwksl gksmswl gksrk goTek goTdms goTwl goTdj goTdjdy gkqslek gkfl gkaus gksrjs ehlrh
  ehltj ehlf ehls ehlsms ehlsek ehl ehldj ehldjdy ehlqslek ehlaus skrh sktj sks sksms
`)

/** Counting words, by the keys that type them after a number. */
export const KOREAN_COUNTER_KEYS: ReadonlyMap<string, string> = new Map([
  ['tl', '시'],
  ['tlrks', '시간'],
  ['qns', '분'],
  ['ch', '초'],
  ['dlf', '일'],
  ['dnjf', '월'],
  ['sus', '년'],
  ['ro', '개'],
  ['qjs', '번'],
  ['qjsWo', '번째'],
  ['aud', '명'],
  ['cmd', '층'],
  ['wkd', '장'],
  ['wnf', '줄'],
  ['dnjs', '원'],
  ['gkf', '할'],
])
