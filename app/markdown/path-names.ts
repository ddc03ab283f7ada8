// What makes a word in inline code a file's name, in lower case. From the tables of linguist-languages (MIT).

const words = (list: string): ReadonlySet<string> => new Set(list.trim().split(/\s+/))

/** Extensions of text files, without the dot. */
export const pathExtensions = words(`
  1in 1m 1x 2da 3in 3m 3p 3pm 3qt 3x 4dform 4dm 4dproject 4gl 4th 6pl 6pm 8xp _coffee _js _ls a51 abap abnf action ada
  adb adml admx ado adoc adp ads afm agc agda ah1 ah2 ahk ahkl aidl aj ak al aleo alg als ampl angelscript anim ant
  apacheconf apex apib apl app applescript arc arpa arr as asax asc asciidoc ascx asd asddls ash ashx asl asm asmx asn
  asn1 asp aspx asset astro asy au3 aug auk aux avdl avs avsc avsi aw awk axaml axd axi axml axs b backup bal baml bas
  bash bat bats bazel bb bbappend bbclass bbcode bbx bdf bdy be befunge bend bf bi bib bibtex bicep bicepparam bison
  blade blp bmx bones boo boot bpl bqn brd bro brs bru bs bsl bst bsv builder builds bzl c c++ c++-objdump c++objdump
  c-objdump c3 cabal caddyfile cairo cake capnp carbon cats cbl cbx cc ccp ccproj ccxml cdc cdf cds cedar ceylon cfc
  cfg cfm cfml cgi cginc ch chem chpl chs cil circom cirru cj cjs cjsx ck cl cl2 clar click clixml clj cljc cljs cljscm
  cljx clle clp cls clue clw cmake cmd cmp cnc cnf cob cobol cocci code-snippets code-workspace coffee com command
  compact config conll conllu container containerfile cook coq cp cpp cpp-objdump cppm cppobjdump cproject cps cpy cql
  cr crc32 creole cs csc cscfg csd csdef csh cshtml csl cson csproj css csv csx ct ctl ctp cts cu cue cuh curry cw cwl
  cxx cxx-objdump cy cylc cyp cypher d d-objdump d2 dae darcspatch dart das dats dax db2 dcl ddl decls deface depproj
  desktop dfm dfy dhall di diff dircolors dist dita ditamap ditaval djs dlm dm dml do dockerfile dof doh dot
  dotsettings dpatch dpr druby dsc dsl dsp dsr dtx duby dwl dyalog dyl dylan dzn e eb ebnf ebuild ec ecl eclass eclxml
  ecr ect edc edge edgeql editorconfig edn eex eh ejs el eld eliom eliomi elm elv em emacs emberscript eml env epj eps
  epsi eq erb erl es es6 escript esdl ets ex example exs eye f f03 f08 f77 f90 f95 factor fan fancypack fbs fcgi fea
  feature filters fir fish flex flf flix flux fnc fnl for forth fp fpp fppi fr frag frg frm frt fs fsh fshader fsi
  fsproj fst fsti fsx fth ftl ftlh fun fut fx fxh fxml fy g g4 gaml gap gawk gbl gbo gbp gbr gbs gco gcode gd gdb
  gdbinit gdnlib gdns gdshader gdshaderinc ged gemspec geo geojson geom gf gi gitconfig gitignore gjs gko glade gleam
  glf glsl glslf glslv gltf glyphs gmi gml gms gmx gn gni gno gnu gnuplot go god gohtml golo goose gotmpl gp gpb gpt
  gpx gql grace gradle graphql graphqls groovy grt grxml gs gsc gsh gshader gsp gst gsx gtkrc gtl gto gtp gtpl gts gv
  gvy gyp gypi h h++ ha hack haml handlebars har hats hb hbs hc hcl heex hexpat hh hhi hic hip hl hlean hlsl hlsli
  hocon hoon hpp hqf hql hrl hs hs-boot hsc hta htm html http hujson hurl hx hxml hxsl hxx hy hzp i i3 i7x ical ice
  iced icl icls ics idc idr ifc ig ihlp ijm ijs ik il ily imba iml in inc ini ink inl ino ins intr io iol ipf ipp ipynb
  irclog isl ispc iss iuml ivy ixx j j2 jac jade jai jake janet jav java javascript jbuilder jcl jelly jflex jinja
  jinja2 jison jisonlex jl jq js jsb jscad jsfl jsh jslib jsm json json-tmlanguage json5 jsonc jsonl jsonld jsonnet jsp
  jspre jsproj jss jst jsx jte just k kak kdl kerml kicad_mod kicad_pcb kicad_sch kicad_sym kicad_wks kid kit kk kml
  kojo kql krl ks ksh ksy kt ktm kts kv l lagda langium lark las lasso lasso8 lasso9 latte launch lbx ld lds lean leex
  lektorproject leo less lex lfe lgt lhs libsonnet lid lidr ligo linq liq liquid lisp litcoffee livecodescript livemd
  lkml ll lmi lobster lock logtalk lol lookml lp lpr ls lsf lsl lslp lsp ltx lua luau lvclass lvlib lvproj ly m m2 m3
  m3u m3u8 m4 ma mak make makefile mako man mao maple markdown marko mask mat mata matah mathematica matlab mawk
  maxhelp maxpat maxproj mbox mbt mc mcfunction mch mcmeta mcr md md2 md4 md5 mdoc mdown mdpolicy mdwn mdx me mediawiki
  mermaid meta meta4 metadata metal metta mf mg mill minid mint mir mirah mjml mjs mk mkd mkdn mkdown mkfile mkii mkiv
  mkvi ml ml4 mli mligo mlir mll mly mm mmd mmk mms mo mod mojo monkey monkey2 moo moon mount move mp mpl mps mq4 mq5
  mqh mrc ms msd msg mspec mss mt mtl mtml mts mu mud muf mumps muse mustache mxml mxt mysql myt mzn n nanorc nas nasl
  nasm natvis nawk nb nbp nc ncl ndproj ne nearley ned neon network nf nginx nginxconf ni nim nimble nimrod nims ninja
  nit nix njk njs nl nlogo no nomad nproj nqp nr nse nsh nsi nss nu numpy numpyw numsc nuspec nut ny ob2 obj objdump
  odd odin ol omgrofl ooc opa opal opencl opy orc org os osm outjob overpassql owl ox oxh oxo oxygene oz p p4 p6 p6l
  p6m p8 pac pacscript pact pan parrot pas pascal pasm pat patch pb pbi pbt pbtxt pc pcbdoc pck pcss pd pd_lua pddl pde
  peggy pegjs pep per perl pfa pgsql ph php php3 php4 php5 phps phpt phtml pic pig pike pir pkb pkg pkgproj pkl pks pl
  pl1 pl6 plantuml plb pli plist plot pls plsql plt pluginspec plx pm pm6 pml pmod po pod pod6 podsl podspec pogo polar
  pony por postcss pot pov pp pprx pq praat prawn prc prefab prefs prg pri prisma prjpcb pro proj prolog properties
  props proto prw ps ps1 ps1xml psc psc1 psd1 psgi psm1 pt pub pubxml pug puml purs pwn pxd pxi py py3 pyde pyi pyp pyt
  pytb pyw pyx q qasm qbs qc qhelp ql qll qmd qml qnt qs r r2 r3 rabl rake raku rakumod raml rascript raw razor rb
  rbbas rbfrm rbi rbmnu rbres rbs rbtbar rbuild rbuistate rbw rbx rbxmx rbxs rchit rd rdf rdoc re reb rebol red reds
  reek reg regex regexp rego rei religo res resi resource rest resx rex rexx rg rhai rhistory rhtml ring riot rkt rktd
  rktl rl rmd rmiss rnh rno rnw robot roc rockspec roff ron ronn rpgle rpy rq rs rsc rsh rss rst rsx ru ruby rviz s
  sage sagews sail sarif sas sass sats sbatch sbt sc scad scala scaml scd sce scenic sch schdoc sci scm sco scpt scrbl
  scss scxml sd sdc sed self service sexp sfd sfproj sfv sh sh-session sha1 sha2 sha224 sha256 sha256sum sha3 sha384
  sha512 shader shen shproj sieve sig sip sj sjs sk sl slang sld slim slint sln slnlaunch slnx sls slurm sma smali
  smithy smk sml smt smt2 snakefile snap snip snippet snippets socket sol soy sp sparql spc spec spin sps sqf sql
  sqlrpgle sra src srdf srt sru srv srw ss ssjs sss st stan star step sthlp stl ston story storyboard stp sttheme sty
  styl sublime-build sublime-color-scheme sublime-commands sublime-completions sublime-keymap sublime-macro
  sublime-menu sublime-mousemap sublime-project sublime-settings sublime-snippet sublime-syntax sublime-theme
  sublime-workspace sublime_metrics sublime_session surql sv svelte svg svh svx sw swg swift swig syntax sysml t tab
  tac tact tag talon tape target targets tcc tcl tcsh td te tea templ tesc tese tex texi texinfo textgrid textile
  textproto tf tfstate tftpl tfvars thor thrift thy timer tl tla tlv tm tmac tmcommand tmdl tml tmlanguage tmpl
  tmpreferences tmsnippet tmtheme tmux toc tofu toit tolk toml tool topojson tpb tpl tpp tps tres trg trigger ts tscn
  tsp tsrx tst tsv tsx ttl tu twig txi txl txt txtpb txx typ ua uc udf udo ui unity uno upc uplc ur urdf url urs ux v
  vala vapi vark vb vba vbhtml vbproj vbs vcf vcl vcxproj vdf veo verse vert veryl vh vhd vhdl vhf vhi vho vhost vhs
  vht vhw vim vim9 vimrc viw vmb vmf volt vpy vrx vs vsh vshader vsixmanifest vssettings vstemplate vtl vto vtt vue vw
  vxml vy w wast wat watchr wdl webapp webidl webmanifest weechatlog wesl wgsl whiley wiki wikitext wisp wit wixproj wl
  wlk wls wlt wlua workbook workflow wren ws wsb wsdl wsf wsgi wxi wxl wxs x x10 x3d x68 xacro xaml xc xdc xht xhtml xi
  xib xlf xliff xm xmi xml xmp xojo_code xojo_menu xojo_report xojo_script xojo_toolbar xojo_window xpl xproc xproj xpy
  xq xql xqm xquery xqy xrl xs xsd xsh xsjs xsjslib xsl xslt xsp-config xspec xtend xul xzap y yacc yaml
  yaml-tmlanguage yang yap yar yara yasnippet yml yrl yul yy yyp z3 zap zcml zed zeek zep zig zil zimpl zmodel zmpl zon
  zone zpl zs zsh zsh-theme
`)

/** Names that make a file's name when they stand before its first dot. */
export const pathFileNamePrefixes = words(`
  9fs _curlrc _dir_colors _dircolors _emacs _redirects _vimrc abbrev_defs ack ackrc apkbuild appraisals bash_aliases
  bash_logout bash_profile bashrc berksfile brewfile browserslist bsdmakefile buck build buildfile caddyfile cakefile
  capfile cask citation citations cksums codeowners commit_editmsg containerfile copying cpanfile crontab cshrc
  dangerfile deliverfile deps dir_colors dockerfile dune-project earthfile eask emakefile eqnrc expr-dist fakefile
  fastfile file_contexts fontlog fp-lib-table gemfile genfs_contexts gitignore-global gitignore_global gnumakefile
  gradlew gtkrc guardfile gvimrc hosts initial_sids inputrc install jakefile jarfile jenkinsfile justfile kakrc kbuild
  kshrc latexmkrc license login m3makefile m3overrides makefile man mavenfile md5sums mkfile mmn mmt modulefile mvnw
  nanorc news notebook nukefile nvimrc owh phakefile pipfile pkgbuild podfile port_contexts procfile profile puppetfile
  pylintrc rakefile rexfile root sconscript sconstruct security_classes sha1sums sha256sums sha512sums singularity
  slakefile snakefile snapfile ssh-config ssh_config sshconfig sshd-config sshd_config starfield steepfile thorfile
  tiltfile torrc troffrc troffrc-end vagrantfile vimrc vlcrc workspace wscript xcompose xinitrc xsession zlogin zlogout
  zprofile zshenv zshrc
`)

/** Well-known files without an extension. */
export const pathFileNames = words(`
  .abbrev_defs .ackrc .agignore .aiexclude .aiignore .all-contributorsrc .arcconfig .astylerc .atomignore
  .auto-changelog .autorc .babelignore .babelrc .bash_aliases .bash_functions .bash_history .bash_logout .bash_profile
  .bashrc .browserslistrc .buckconfig .bzrignore .c8rc .ckignore .clang-format .clang-format-ignore .clang-tidy .clangd
  .classpath .codespellrc .coffeelintignore .coveragerc .cproject .cshrc .curlrc .cursorignore .cvsignore .dir_colors
  .dircolors .dockerignore .easignore .editorconfig .eleventyignore .elpaignore .emacs .env .envrc .ert-runner
  .eslint-ignore .eslintignore .eslintrc .exrc .factor-boot-rc .factor-rc .flake8 .flaskenv .gclient .gemrc
  .git-blame-ignore-revs .gitattributes .gitconfig .gitignore .gitmessage .gitmodules .gitreview .gn .gnus .gvimrc
  .htaccess .htmlhintrc .ignore .imgbotconfig .inputrc .irbrc .jscsrc .jshintrc .jslintrc .justfile .kshrc .latexmkrc
  .login .luacheckrc .markdownlintignore .nanorc .nodemonignore .npmignore .npmrc .nvimrc .nxignore .nycrc
  .perlcriticrc .perltidyrc .php .php_cs .prettierignore .profile .project .pryrc .pylintrc .releaserc .rgignore
  .rhistory .rprofile .rspec .shellcheckrc .simplecov .spacemacs .stow-local-ignore .stylelintignore .swcrc
  .tern-config .tern-project .tgitconfig .tm_properties .vercelignore .vimrc .viper .vscodeignore .watchmanconfig
  .wgetrc .xcompose .xinitrc .xsession .yardopts .zlogin .zlogout .zprofile .zshenv .zshrc _curlrc _dir_colors
  _dircolors _emacs _redirects _vimrc abbrev_defs ackrc apkbuild appraisals bash_aliases bash_logout bash_profile
  bashrc berksfile brewfile browserslist bsdmakefile buildfile caddyfile cakefile capfile changelog cksums codeowners
  commit_editmsg containerfile cpanfile crontab cshrc dangerfile deliverfile dir_colors dockerfile dune dune-project
  dune-workspace earthfile eask emakefile eqnrc expr-dist fakefile fastfile file_contexts fontlog fp-lib-table gemfile
  genfs_contexts gitignore-global gitignore_global gnumakefile gradlew gtkrc guardfile gvimrc initial_sids inputrc
  jakefile jarfile jenkinsfile justfile kakrc kbuild kshrc latexmkrc license m3makefile m3overrides makefile mavenfile
  md5sums mkfile modulefile mvnw nanorc nukefile nvimrc phakefile pipfile pkgbuild podfile port_contexts procfile
  puppetfile pylintrc rakefile readme rexfile sconscript sconstruct security_classes sha1sums sha256sums sha512sums
  slakefile snakefile snapfile ssh-config ssh_config sshconfig sshd-config sshd_config steepfile thorfile tiltfile
  torrc troffrc troffrc-end vagrantfile vimrc vlcrc wscript xcompose xinitrc xsession zlogin zlogout zprofile zshenv
  zshrc
`)
